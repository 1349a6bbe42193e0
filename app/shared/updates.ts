/** How the search for a newer release and its installation stand. */
export interface DesktopUpdateState {
  status:
    | 'idle'
    | 'unsupported'
    | 'checking'
    | 'available'
    | 'up-to-date'
    | 'error'
    | 'downloading'
    | 'installing'
    | 'restarting';
  currentVersion: string;
  /** Whole percent of the download. */
  progress: number;
  error?: string;
  latestVersion?: string;
  notes?: string;
  size?: number;
  checkedAt?: number;
}
