import { type ReactNode, useRef, useState } from 'react';
import type { MediaFile } from '../clipPicture.ts';
import { useInSight } from '../useInSight.ts';
import { fileKey } from './files.ts';
import { pictureOf } from './pictures.ts';

interface Props {
  file: MediaFile;
  className?: string;
  /** Seconds into the clip. */
  time?: number;
  isGone?: boolean;
  children?: ReactNode;
}

/** A file's picture or waveform; it is made once somebody sees the place where it belongs. */
export function Film({ file, className = '', time, isGone = false, children }: Props) {
  const element = useRef<HTMLElement>(null);
  const [picture, setPicture] = useState('');
  useInSight(element, `${fileKey(file)} ${time} ${isGone}`, async (isThere) => {
    setPicture(isGone ? '' : await pictureOf(file, time, isThere));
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
