/** For every bundle: only what somebody can do something about is told. */
export const quietly = {
  checks: { pluginTimings: false }, // a busy computer is slow
  onwarn(warning, warn) {
    // what packages are told that render pages on servers
    if (warning.code !== 'MODULE_LEVEL_DIRECTIVE') warn(warning);
  },
};
