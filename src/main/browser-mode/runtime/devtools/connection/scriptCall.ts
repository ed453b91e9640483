/** The expression that calls a script's function. Arguments travel as JSON, so no value can turn into code. */
export function scriptCall(functionExpression: string, ...args: unknown[]): string {
  return `(${functionExpression})(...${JSON.stringify(args)})`;
}
