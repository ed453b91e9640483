import type { CrashGuard } from "../launcher/processes/KernelProcess.ts";

/** Only ever passed back to Windows. 0 is no handle. */
type Handle = number | bigint;

/** A result of 0 is a failure. */
export interface JobBindings {
  CreateJobObjectW(attributes: null, name: null): Handle;
  SetInformationJobObject(job: Handle, informationClass: number, information: Buffer, length: number): number;
  OpenProcess(access: number, inherit: number, pid: number): Handle;
  AssignProcessToJobObject(job: Handle, process: Handle): number;
  CloseHandle(handle: Handle): number;
}

const JOB_OBJECT_EXTENDED_LIMIT_INFORMATION = 9;
const JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE = 0x2000;
const PROCESS_SET_QUOTA = 0x0100;
const PROCESS_TERMINATE = 0x0001;
/** JOBOBJECT_EXTENDED_LIMIT_INFORMATION on 64-bit Windows, the only kind that has a kernel. Two times precede the flags. */
const LIMITS = { size: 144, limitFlagsOffset: 16 };

export async function loadJobBindings(): Promise<JobBindings> {
  const { default: koffi } = await import("koffi");
  const kernel32 = koffi.load("kernel32.dll");
  return {
    CreateJobObjectW: kernel32.func("intptr_t __stdcall CreateJobObjectW(void *, void *)"),
    SetInformationJobObject: kernel32.func("int __stdcall SetInformationJobObject(intptr_t, int, void *, uint32_t)"),
    OpenProcess: kernel32.func("intptr_t __stdcall OpenProcess(uint32_t, int, uint32_t)"),
    AssignProcessToJobObject: kernel32.func("int __stdcall AssignProcessToJobObject(intptr_t, intptr_t)"),
    CloseHandle: kernel32.func("int __stdcall CloseHandle(intptr_t)"),
  };
}

/** We hold the job's only handle, so Windows ends the processes in it when our own ends, in whatever way. */
export function createWin32KillOnCloseJob(system: JobBindings): CrashGuard {
  const job = system.CreateJobObjectW(null, null);
  if (!job) throw new Error("CreateJobObjectW failed");
  const limits = Buffer.alloc(LIMITS.size);
  limits.writeUInt32LE(JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE, LIMITS.limitFlagsOffset);
  if (!system.SetInformationJobObject(job, JOB_OBJECT_EXTENDED_LIMIT_INFORMATION, limits, limits.length)) {
    system.CloseHandle(job);
    throw new Error("SetInformationJobObject failed");
  }
  let isOpen = true;
  return {
    assign(pid) {
      const process = system.OpenProcess(PROCESS_SET_QUOTA | PROCESS_TERMINATE, 0, pid);
      if (!process) throw new Error("OpenProcess failed");
      try {
        if (!system.AssignProcessToJobObject(job, process)) throw new Error("AssignProcessToJobObject failed");
      } finally {
        system.CloseHandle(process);
      }
    },
    close() {
      if (isOpen) system.CloseHandle(job);
      isOpen = false;
    },
  };
}
