import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { refuse } from "../devtools/testing/scriptedBrowser.fixture.ts";
import { createWin32KillOnCloseJob, type JobBindings } from "./win32-process-job.ts";
import { type FocusBindings, focusWindowByPidWin32 } from "./win32-window-focus.ts";

type Answers = Record<string, (...args: never[]) => unknown>;

/** Windows' functions: each call is noted with its numbers, and answers 1 unless `answers` says otherwise. */
function playWindows(answers: Answers) {
  const calls: string[] = [];
  const get =
    (_: object, name: string) =>
    (...args: never[]) => {
      if (!/^(Get|Is|Enum)/.test(name)) calls.push([name, ...args.filter((arg) => typeof arg === "number")].join(" "));
      return answers[name]?.(...args) ?? 1;
    };
  return { calls, system: new Proxy({}, { get }) as JobBindings & FocusBindings };
}

const JOB = { CreateJobObjectW: () => 10, OpenProcess: () => 20 };

test("a job kills on close, and every handle is closed once, also after a refusal", () => {
  const limits: Buffer[] = [];
  const { calls, system } = playWindows({
    ...JOB,
    SetInformationJobObject: (_job, _class, information: Buffer) => limits.push(information),
    AssignProcessToJobObject: () => 0,
  });
  const job = createWin32KillOnCloseJob(system);
  expect(() => job.assign(7)).toThrow("AssignProcessToJobObject failed");
  job.close();
  job.close();
  expect(limits[0]?.toString("hex")).toMatch(/^0{32}00200{252}$/);
  expect(calls.slice(2)).toEqual([
    "OpenProcess 257 0 7",
    "AssignProcessToJobObject 10 20",
    "CloseHandle 20",
    "CloseHandle 10",
  ]);

  const refusing = playWindows({ ...JOB, SetInformationJobObject: () => 0 });
  expect(() => createWin32KillOnCloseJob(refusing.system)).toThrow("SetInformationJobObject failed");
  expect(refusing.calls.at(-1)).toBe("CloseHandle 10");
});

/** Window 1 is another program's and in front; 2 is a tool window of process 7, and 3 its minimized main window. */
const DESKTOP: Answers = {
  EnumWindows: (visit: (window: number) => number) => [1, 2, 3, 4].every(visit),
  GetParent: () => 0,
  GetWindowLongW: (window: number, index: number) => (index === -16 ? 0x10000000 : window === 2 ? 0x80 : 0),
  GetCurrentThreadId: () => 500,
  GetWindowThreadProcessId(window: number, owner: Uint32Array | null) {
    owner?.fill(window === 1 ? 6 : 7);
    return window * 100;
  },
};
const RELEASE = ["keybd_event 18 0 2 0", "AttachThreadInput 100 300 0", "AttachThreadInput 500 300 0"];

test("focus restores the process's main window, and doesn't leave it on top of all", async () => {
  const { calls, system } = playWindows(DESKTOP);
  await focusWindowByPidWin32(8, system, createRecordingLogger());
  expect(calls).toEqual([]);
  await focusWindowByPidWin32(7, system, createRecordingLogger());
  expect(calls).toContain("SendMessageW 3 274 61728 0");
  expect(calls.slice(-4)).toEqual(["SetWindowPos 3 -2 0 0 0 0 67", ...RELEASE]);
});

test("Alt and the threads are let go also after a failure", async () => {
  const { calls, system } = playWindows({ ...DESKTOP, SetForegroundWindow: refuse("broken") });
  await expect(focusWindowByPidWin32(7, system, createRecordingLogger())).rejects.toThrow("broken");
  expect(calls.slice(-3)).toEqual(RELEASE);
});
