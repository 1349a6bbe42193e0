import { type ReactNode, useRef, useState } from 'react';
import type { MediaFile } from '../../shared/clipPicture.ts';
import { fileKey } from '../model/clip.ts';
import { pictureOf } from '../state/pictures.ts';
import { useInSight } from '../state/useInSight.ts';

interface Props {
  file: MediaFile;
  className?: string;
  /** Several pictures from all over the clip. */
  isStrip?: boolean;
  isGone?: boolean;
  children?: ReactNode;
}

/** A file's picture; it is made once somebody sees the place where it belongs. */
export function Film({ file, className = '', isStrip = false, isGone = false, children }: Props) {
  const element = useRef<HTMLElement>(null);
  const [picture, setPicture] = useState('');
  useInSight(element, `${fileKey(file)} ${isGone}`, async (isThere) => {
    setPicture(isGone ? '' : await pictureOf(file, isThere, isStrip));
  });
  return (
    <i
      ref={element}
      className={`film ${isGone ? 'gone' : ''} ${className}`}
      style={picture ? { backgroundImage: `url("${picture}")` } : undefined}
    >
      {children}
    </i>
  );
}
