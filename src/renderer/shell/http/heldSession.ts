// What every API client sends. The session mirror keeps it current.
let accessToken: string | null = null;
let companyId: string | null = null;

export const getCurrentAccessToken = () => accessToken;
export const getCurrentCompanyId = () => companyId;

export function setCurrentAccessToken(token: string | null): void {
  accessToken = token;
}

export function setCurrentCompanyId(id: string | null): void {
  companyId = id;
}
