/** Calls the function, or reads the value, that a dotted name such as "desktopAPI.dialog.pickFile" leads to. */
export function invokeMember(exposed: object, member: string, args: unknown[]): unknown {
  let owner: unknown;
  let value: unknown = exposed;
  for (const key of member.split(".")) {
    owner = value;
    if (!(key in Object(owner))) throw new Error(`The bridge exposes no "${member}".`);
    value = Object(owner)[key];
  }
  return typeof value === "function" ? value.apply(owner, args) : value;
}
