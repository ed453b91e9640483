/** A page asks and gets one answer. */
export interface Request<Arguments extends unknown[] = [], Answer = void> {
  kind: "request";
  arguments: Arguments;
  answer: Answer;
}

/** A page tells the main process and gets no answer. */
export interface OneWay<Arguments extends unknown[] = []> {
  kind: "one-way";
  arguments: Arguments;
}

/** The main process tells a page. */
export interface Event<Payload = undefined> {
  kind: "event";
  payload: Payload;
}
