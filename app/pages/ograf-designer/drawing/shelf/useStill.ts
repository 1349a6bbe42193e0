/*
 * Has a picture made for a film and gives back its address, '' until it is there.
 */
import { useEffect, useState } from 'react';
import { clipPicture } from '../../../shared/clipPicture.ts';

/** A small picture of a film, once there is one. */
export function useStill(connectionId: number, path: string): string {
  const [picture, setPicture] = useState('');
  useEffect(() => {
    let isWanted = true;
    let made = '';
    const make = async () => {
      made = (await clipPicture({ connectionId, path, type: 'video' }, { isWanted: () => isWanted })) ?? '';
      if (isWanted) setPicture(made);
      else URL.revokeObjectURL(made);
    };
    void make();
    return () => {
      // The address has to be released once. If the picture is there, this does it; if it is still
      // being made, `made` is '' here and `make` releases it on arrival.
      isWanted = false;
      if (made) URL.revokeObjectURL(made);
    };
  }, [connectionId, path]);
  return picture;
}
