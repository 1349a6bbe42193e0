/** Containers that an output's page reads itself. WebM keeps its transparency there. */
const READ_AS_THEY_ARE = /\.(webm|mp4|m4v)$/i;

/**
 * Whether an output gets another form of a video than its file. That is made while it plays, so a page can't search in
 * it: it asks for the right start instead.
 */
export const isMadeForOutputs = (path: string, preserveAlpha = false): boolean =>
  preserveAlpha ? !/\.webm$/i.test(path) : !READ_AS_THEY_ARE.test(path);
