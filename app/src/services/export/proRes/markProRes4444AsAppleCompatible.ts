import { closeSync, fstatSync, openSync } from 'node:fs';
import { addQuickTimeAlphaAtom } from './alphaAtom.ts';
import { patchProResFrameVersions } from './frameVersions.ts';
import { patchVendors } from './sampleDescriptions.ts';

export interface MovPatchResult {
  vendorPatched: number;
  alphaAtomAdded: boolean;
  frameVersionsPatched: number;
}

/**
 * Apple's decoders show the alpha channel of a ProRes 4444 film only when it looks like one of theirs. Changes a film
 * of ffmpeg in its place; no picture moves. One that fails may be half changed.
 */
export function markProRes4444AsAppleCompatible(path: string): MovPatchResult {
  const mov = openSync(path, 'r+');
  try {
    const { size } = fstatSync(mov);
    const vendorPatched = patchVendors(mov, size);
    const frameVersionsPatched = patchProResFrameVersions(mov, size);
    return { vendorPatched, alphaAtomAdded: addQuickTimeAlphaAtom(mov, size), frameVersionsPatched };
  } finally {
    closeSync(mov);
  }
}
