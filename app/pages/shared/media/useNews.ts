import { useEffect } from 'react';
import type { CatalogChangedEvent } from '../../../shared/mediaCatalog.ts';
import type { LibraryChangedEvent } from '../../../shared/mediaLibrary.ts';
import type { HubSocket } from '../socket.ts';
import { readAgain } from './catalog.ts';
import { connections } from './connections.ts';
import { FRESH_MS, forgetListing, loadMedia, outdate, reloadSource } from './media.ts';
import { isOwnPool, scanPool } from './pool.ts';

/** Follows what others do to the files, as long as somebody looks. Who copies one into a folder tells nobody. */
export function useNews(panel: { current: HTMLElement | null }, socket: Pick<HubSocket, 'on' | 'off'>): void {
  useEffect(() => {
    const isSeen = () => panel.current?.checkVisibility();
    const lookAgain = () => isSeen() && loadMedia();
    const onChange = (news: LibraryChangedEvent | CatalogChangedEvent) => {
      // Every file is where it was: no source is read again.
      if (!('connectionId' in news) || news.action === 'metadata') return isSeen() && readAgain();
      if (news.action === 'connection') {
        forgetListing(news.connectionId);
        return lookAgain();
      }
      if (isSeen()) void followSource(news.connectionId);
      else outdate([news.connectionId]);
    };
    // What happened while the event channel was closed was told to nobody here.
    const onConnect = () => {
      outdate(connections.get().list.map(({ id }) => id));
      lookAgain();
    };
    window.addEventListener('focus', lookAgain);
    const looking = setInterval(() => !document.hidden && lookAgain(), FRESH_MS);
    socket.on('connect', onConnect);
    socket.on('libraryChanged', onChange);
    return () => {
      window.removeEventListener('focus', lookAgain);
      clearInterval(looking);
      socket.off('connect', onConnect);
      socket.off('libraryChanged', onChange);
    };
  }, [panel, socket]);
}

async function followSource(id: number): Promise<void> {
  await reloadSource(id);
  if (connections.get().list.some((source) => source.id === id && isOwnPool(source))) await scanPool();
}
