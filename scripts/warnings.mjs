/** What the bundler tells, without what packages are told that render pages on servers. */
export function onwarn(warning, warn) {
  if (warning.code !== 'MODULE_LEVEL_DIRECTIVE') warn(warning);
}
