import { useEffect } from 'react';
import type { Socket } from 'socket.io-client';
import type { CatalogChangedEvent } from '../../../../shared/mediaCatalog.ts';
import type { LibraryChangedEvent } from '../../../../shared/mediaLibrary.ts';
import { readAgain } from '../../state/catalog.ts';
import { connections } from '../../state/connections.ts';
import { forgetListing, loadMedia, outdate, reloadSource } from '../../state/media.ts';
import { isOwnPool, scanPool } from '../../state/pool.ts';

/** Every file is where it was: no source is read again. */
const WITHIN_CATALOG: string[] = ['sharedCatalogSynced', 'catalogItemUpdated', 'metadata'];

/** Follows what others do to the files, as long as somebody looks. */
export function useNews(panel: { current: HTMLElement | null }, socket: Pick<Socket, 'on' | 'off'>): void {
  useEffect(() => {
    const isSeen = () => panel.current?.checkVisibility();
    const lookAgain = () => isSeen() && loadMedia();
    const onChange = (news: LibraryChangedEvent | CatalogChangedEvent | PoolNews) => {
      if (WITHIN_CATALOG.includes(news.action)) return isSeen() && readAgain();
      if (news.action === 'connection') {
        forgetListing(news.connectionId);
        return lookAgain();
      }
      if (!isSeen()) outdate('connectionId' in news ? [news.connectionId] : []);
      else if ('connectionId' in news) void followSource(news.connectionId);
      else void scanPool();
    };
    // What happened while the event channel was closed was told to nobody here.
    const onConnect = () => {
      outdate(connections.get().list.map(({ id }) => id));
      lookAgain();
    };
    window.addEventListener('focus', lookAgain);
    socket.on('connect', onConnect);
    socket.on('libraryChanged', onChange);
    return () => {
      window.removeEventListener('focus', lookAgain);
      socket.off('connect', onConnect);
      socket.off('libraryChanged', onChange);
    };
  }, [panel, socket]);
}

/** Another desktop did something to the files of the pool. */
interface PoolNews {
  action: 'upload' | 'delete' | 'folderCreated';
}

async function followSource(id: number): Promise<void> {
  await reloadSource(id);
  if (connections.get().list.some((source) => source.id === id && isOwnPool(source))) await scanPool();
}
