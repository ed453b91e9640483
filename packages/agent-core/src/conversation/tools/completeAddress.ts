/** Models leave out the scheme, as people do. A number after a colon is a port. */
export const completeAddress = (given: string) =>
  /^[a-z][a-z\d+.-]*:(?!\d)/i.test(given) ? given : `https://${given}`;
