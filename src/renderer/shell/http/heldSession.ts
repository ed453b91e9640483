// What every API client sends. The session mirror keeps the first two current; the tag is a developer's.
let accessToken: string | null = null;
let companyId: string | null = null;
let testTag: string | null = null;

export const getCurrentAccessToken = () => accessToken;
export const getCurrentCompanyId = () => companyId;
export const getCurrentTestTag = () => testTag;

export function setCurrentAccessToken(token: string | null): void {
  accessToken = token;
}

export function setCurrentCompanyId(id: string | null): void {
  companyId = id;
}

export function setCurrentTestTag(tag: string | null): void {
  testTag = tag;
}
