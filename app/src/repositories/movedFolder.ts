/**
 * In SQL: where a file lies once its folder `@from` has become `@to`, and whether it is one of that folder. Both end with
 * a separator.
 */
export const movedFolder = (path: string) => ({
  newPath: `@to || substr(${path}, length(@from) + 1)`,
  isInside: `substr(${path}, 1, length(@from)) = @from`,
});
