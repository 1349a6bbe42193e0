/** The server keeps rundown names in plain letters; what the operator called them is kept beside them. */
export type Titles = Readonly<Record<string, string>>;

export const titleOf = (file: string, titles: Titles) => titles[file] ?? file.replace(/\.json$/i, '');

/** A file name for a title that no other title has taken: "Café" and "Cafè" must not overwrite each other. */
export function fileFor(title: string, files: readonly string[], titles: Titles): string {
  const plain = title.trim().replaceAll(/[^A-Za-z0-9._ -]/g, '_') || '_';
  for (let count = 1; ; count++) {
    const file = `${plain}${count > 1 ? ` ${count}` : ''}.json`;
    if (!files.includes(file) || titleOf(file, titles) === title.trim()) return file;
  }
}
