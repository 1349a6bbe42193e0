import { useRef, useState } from 'react';
import { type Clip, fileKey } from '../model/clip.ts';
import { pictureOf } from '../state/pictures.ts';
import { useInSight } from '../state/useInSight.ts';

/** A clip that gives neither a length nor a picture will hardly play: its row says so before the show. */
export function DoubtMark({ clip }: { clip: Clip }) {
  const mark = useRef<HTMLElement>(null);
  const [isUnreadable, setUnreadable] = useState(false);
  useInSight(mark, `${fileKey(clip)} ${clip.full}`, async (isThere) => {
    const isSuspect = clip.type === 'video' && clip.full === 0;
    const picture = isSuspect && (await pictureOf(clip, undefined, isThere));
    if (isThere()) setUnreadable(picture === '');
  });
  return (
    <em ref={mark} className="row-mark warn">
      {isUnreadable && '▲ can’t be read'}
    </em>
  );
}
