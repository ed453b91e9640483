export interface KernelInfo {
  directory: string;
  /** In a release also before the first unpacking. */
  installed: boolean;
  version?: string;
  platform: string;
  sizeBytes: number;
}
