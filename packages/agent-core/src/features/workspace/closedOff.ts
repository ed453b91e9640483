import { spawnSync } from "node:child_process";
import { once } from "es-toolkit";

/** What Linux calls a machine, and the numbers of its calls. */
const MACHINES: Partial<Record<string, { name: number; socket: number; connect: number; prctl: number }>> = {
  x64: { name: 0xc000003e, socket: 41, connect: 42, prctl: 157 },
  arm64: { name: 0xc00000b7, socket: 198, connect: 203, prctl: 167 },
};

/**
 * Put before a command, it keeps that and all that it starts from connecting to anything, be it the internet or another
 * program: the kernel refuses. Undefined where that can't be had, as in some containers.
 */
export const closedOff = once((): string[] | undefined => {
  const [program = "", ...args] = process.platform === "linux" ? starterFor(process.arch) : [];
  return program && spawnSync(program, [...args, "/bin/true"]).status === 0 ? [program, ...args] : undefined;
});

function starterFor(architecture: string): string[] {
  const machine = MACHINES[architecture];
  if (!machine) return [];
  const { name, socket, connect, prctl } = machine;
  // A filter as seccomp(2) has it. Each step: its code, how many to skip if it applies and if not, and a value.
  const steps = [
    [0x20, 0, 0, 4],
    [0x15, 0, 8, name],
    [0x20, 0, 0, 0],
    [0x15, 6, 0, connect],
    // io_uring_setup, which could do the same.
    [0x15, 5, 0, 425],
    // The same calls by their other numbers.
    [0x35, 4, 0, 0x40000000],
    [0x15, 0, 2, socket],
    // Office programs make a local one of their own, to be found by.
    [0x20, 0, 0, 16],
    [0x15, 0, 1, 1],
    // Allowed, or "Permission denied".
    [0x06, 0, 0, 0x7fff0000],
    [0x06, 0, 0, 0x0005000d],
  ];
  const script = `my $steps = pack "(SCCL)*", ${steps.flat()};
    syscall(${prctl}, 38, 1, 0, 0, 0) == 0 && syscall(${prctl}, 22, 2, pack "S x![P] P", ${steps.length}, $steps) == 0
      or die $!;
    exec @ARGV`;
  // On a desktop without its own language's data, Perl would complain of that in each command's output.
  return ["/usr/bin/env", "PERL_BADLANG=0", "/usr/bin/perl", "-e", script];
}
