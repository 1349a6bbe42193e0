/** A level as operators read it; 1 is the file's own. */
export const decibels = (gain: number): string =>
  gain ? `${(20 * Math.log10(gain)).toFixed(1).replace(/\.0$/, '').replace('-', '−')} dB` : 'off';
