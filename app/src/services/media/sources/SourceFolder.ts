/** Where this computer finds the files of a source: a folder, or a share. */
export interface SourceFolder {
  root: string;
}
