import { type ReactNode, useRef, useState } from 'react';
import type { MediaFile } from '../clipPicture.ts';
import { useInSight } from '../useInSight.ts';
import { contentKey, fileKey } from './files.ts';
import { MISSING_MS, pictureOf, replaced } from './pictures.ts';

interface Props {
  file: MediaFile;
  className?: string;
  /** Seconds into the clip. */
  time?: number;
  isGone?: boolean;
  children?: ReactNode;
}

const RAREST_MS = 60 * 60_000;

/** A file's picture or waveform; it is made once somebody sees the place where it belongs. */
export function Film({ file, className = '', time, isGone = false, children }: Props) {
  const element = useRef<HTMLElement>(null);
  const [picture, setPicture] = useState('');
  const [tries, setTries] = useState(0);
  const version = replaced.use((state) => state.times[fileKey(file)]);
  useInSight(element, `${contentKey(file)} ${version} ${time} ${isGone} ${tries}`, async (isThere) => {
    const found = isGone ? '' : await pictureOf(file, time, isThere);
    setPicture(found);
    if (found || isGone) return;
    // Some files have none: it is looked for ever more rarely.
    setTimeout(() => isThere() && setTries(tries + 1), Math.min(MISSING_MS * 2 ** tries, RAREST_MS));
  });
  const address = `url("${picture}")`;
  const isWave = file.type === 'audio';
  return (
    <i ref={element} className={`film ${isGone ? 'gone' : ''} ${className}`}>
      {picture && (
        <i style={isWave ? { maskImage: address } : { backgroundImage: address }} className={isWave ? 'wave' : 'pic'} />
      )}
      {children}
    </i>
  );
}
