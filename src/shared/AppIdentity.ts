export interface AppIdentity {
  /** A digest of the machine's hardware id; "" when it has none. */
  deviceId: string;
  deviceName: string;
  appVersion: string;
  arch: string;
}
