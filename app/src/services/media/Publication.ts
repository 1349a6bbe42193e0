/*
 * Brings the media of a wish to shared targets and collects what was copied, what was there
 * already and what stayed missing. run first compares the wished files with what lies in their
 * place now, then lists the library once and hands each medium with its known copies to publish.
 * That picks a source, tries the targets in order and stops at the first that has or takes the
 * medium. Looks at copies are remembered for the life of an instance, so each run needs a new one.
 */
import type { MediaLibraryItem, PublishAnswer } from '../../../shared/mediaLibrary.ts';
import { messageOf } from '../../utils/errors.ts';
import { asText, recordOf } from '../../utils/looseValues.ts';
import { failureText } from '../switchers/networkDiagnostics.ts';
import { sourceTypeOf } from '../switchers/sourceTypes.ts';
import type { TricasterConnection, TricasterConnectionService } from '../switchers/TricasterConnectionService.ts';
import { contentOf } from './contentOf.ts';
import { fileNameOf, listOf, normalizeMediaId } from './library/values.ts';
import { buildStableMediaId } from './mediaId.ts';
import { collectionOfCopy, resolveMediaUploadFileName } from './mediaNames.ts';
import { hasMedia, mediaSourceOf } from './sources/index.ts';
import type { MediaFile, NewMedia, PlacedMedia } from './sources/MediaSource.ts';

/** A file by its id; a row's own file comes before other copies. */
interface Wanted {
  mediaId: string;
  name?: string;
  own?: MediaLibraryItem;
}

interface SourceFile {
  copy: MediaLibraryItem;
  connection: TricasterConnection;
  file: MediaFile;
}

/** A rundown's media on their way to where every playout machine reaches them. */
export class Publication {
  readonly published: PublishAnswer['published'] = [];
  readonly available: PublishAnswer['available'] = [];
  readonly missing: PublishAnswer['missing'] = [];
  private readonly connections: Map<number, TricasterConnection>;
  private readonly targets: TricasterConnection[];
  /**
   * By row id. Promises are kept rather than results, so a second caller joins a look that is
   * still under way.
   */
  private readonly looks = new Map<number, Promise<PlacedMedia | null>>();

  constructor(
    private readonly service: TricasterConnectionService,
    private readonly userId: number,
    private readonly wish: Record<string, unknown>,
    private readonly onPublished: (item: MediaLibraryItem) => void,
  ) {
    const stored = service.getConnections(userId).map(({ id }) => service.getConnection(id)!);
    this.connections = new Map(stored.filter(hasMedia).map((connection) => [connection.id, connection]));
    const { targetConnectionIds: chosen } = wish;
    // Without a list all are chosen, while an empty list chooses none. Ids may come as text: ['3']
    // picks connection 3.
    const isChosen = ({ id }: TricasterConnection) => !Array.isArray(chosen) || chosen.map(Number).includes(id);
    // a library of another vendor isn't filled behind its owner's back
    const isShared = (connection: TricasterConnection) => sourceTypeOf(connection) !== 'record_library';
    this.targets = [...this.connections.values()].filter(isShared).filter(isChosen);
  }

  async run(): Promise<this> {
    const files: Wanted[] = [];
    for (const file of listOf(this.wish.files)) files.push(await this.asItIsNow(recordOf(file)));
    const wanted = [...files, ...[...mediaIdsIn(this.wish.mediaIds)].map((mediaId) => ({ mediaId }))];
    const copies = new Map(wanted.map(({ mediaId }) => [mediaId, [] as MediaLibraryItem[]]));
    // Listed after the files were looked at, since asItIsNow may have added rows that belong among
    // the copies. An empty wish skips the listing.
    const known = wanted.length > 0 ? await this.service.listMediaLibraryItems(this.userId) : [];
    for (const item of known) copies.get(item.mediaId.toLowerCase())?.push(item);
    for (const one of wanted) await this.publish(one, copies.get(one.mediaId)!);
    return this;
  }

  /** A file that was made anew in its place is another one, which the library may not have heard of. */
  private async asItIsNow(wish: Record<string, unknown>): Promise<Wanted> {
    const { connectionId, mediaId, name } = wish;
    const path = asText(wish.path);
    const connection = this.connections.get(Number(connectionId));
    const entry = connection && this.service.getMediaLibraryItem(this.userId, null, connection.id, path);
    const file = connection && (await this.fileAt(connection, path));
    // Only a file that opens can be another one. A row of 1000 bytes and a file of 1200 lead to a
    // new row; a row without a size counts as matching, and a file out of reach keeps its row.
    const isAnother = file && (!entry || (entry.size ?? file.size) !== file.size);
    const own = isAnother ? this.register(connection, path, file.size) : entry;
    const id = own?.mediaId.toLowerCase() ?? normalizeMediaId(mediaId) ?? '';
    return { mediaId: id, name: asText(name) || fileNameOf(path), ...(own && { own }) };
  }

  private register({ id }: TricasterConnection, path: string, size: number): MediaLibraryItem {
    const known = { mediaId: buildStableMediaId({ path, size }), size };
    return this.service.upsertMediaLibraryItem(this.userId, null, id, path, known);
  }

  private async publish({ mediaId, name, own }: Wanted, known: MediaLibraryItem[]): Promise<void> {
    // The own row is usually among the known ones too, and would be tried twice if it stayed
    // there.
    const copies = own ? [own, ...known.filter(({ id }) => id !== own.id)] : known;
    const isForced = mediaIdsIn(this.wish.forceUploadMediaIds).has(mediaId) && copies.some(this.isLocal);
    const isBelieved = mediaIdsIn(this.wish.availableSharedMediaIds).has(mediaId);
    const source = await this.sourceAmong(isForced ? copies.toSorted(this.localFirst) : copies);
    // A believed medium may lie on any target, while the loop below asks them one by one. With
    // targets A and B and a good copy on B, belief ends the work here; without it, A is asked
    // first and gets a copy of its own.
    if (!isForced && isBelieved && (await this.isOnOneOf(this.targets, copies, source))) return;
    let reason = source
      ? 'No reachable TriCaster, Media Server or media folder is configured'
      : 'Source file is not available on this device';
    for (const target of this.targets) {
      if (!isForced && (await this.isOnOneOf([target], copies, source))) return;
      // Nothing can be copied without a source, but a later target may still hold a confirmed
      // copy, so the loop goes on.
      if (!source) continue;
      try {
        // Both come from the connections map, so comparing the objects is enough. The error goes
        // to the catch below, which keeps its text as the reason and moves on to the next target.
        if (isForced && target === source.connection) {
          throw new Error('Choose a different shared media destination than the local source folder');
        }
        await this.copy(source, target);
        return;
      } catch (error) {
        console.warn('[Dependencies] Shared media publish target failed:', target.name, messageOf(error));
        reason = failureText(error) || 'Could not upload to a shared media source';
      }
    }
    this.missing.push({ mediaId, name: name ?? copies[0]?.name ?? mediaId, reason });
  }

  /**
   * True also means that the copy was added to available, so publish can return at once.
   */
  private async isOnOneOf(
    targets: TricasterConnection[],
    copies: MediaLibraryItem[],
    source: SourceFile | null,
  ): Promise<boolean> {
    for (const copy of copies) {
      const { mediaId, name, connectionId } = copy;
      const target = targets.find(({ id }) => id === connectionId);
      const placed = target && (await this.look(copy));
      // The source's own row needs no comparison, and when there is no source a confirmed copy is
      // enough.
      if (!placed || (source && source.copy.id !== copy.id && !(await this.isLike(source, target, placed)))) continue;
      this.available.push({ mediaId, name, path: placed.path, connectionId });
      return true;
    }
    return false;
  }

  /** Whether a copy has what the source has now. One that was written since that last changed does; others are read. */
  private async isLike({ file }: SourceFile, target: TricasterConnection, { path }: PlacedMedia): Promise<boolean> {
    const copy = await this.fileAt(target, path);
    // A different size settles it without reading. With equal sizes, a copy written at 10:05
    // passes for a source changed at 10:00. At equal times both files are hashed, and a failed
    // read counts as different, which leads to a new copy.
    if (copy?.size !== file.size) return false;
    if (copy.changedAt > file.changedAt) return true;
    const contents = [copy, file].map(async (each) => (await contentOf(each.read())).sha256);
    return Promise.all(contents).then(
      ([there, here]) => there === here,
      () => false,
    );
  }

  private fileAt(connection: TricasterConnection, path: string): Promise<MediaFile | null> {
    return mediaSourceOf(connection)
      .open(connection, path)
      .catch(() => null);
  }

  /** What isn't the file that was registered any more is no source either. */
  private async sourceAmong(copies: MediaLibraryItem[]): Promise<SourceFile | null> {
    // The first usable copy wins, so the order given by publish decides: the own row in front, or
    // local folders when an upload is forced.
    for (const copy of copies) {
      const connection = this.connections.get(copy.connectionId);
      if (!connection || !(await this.look(copy))) continue;
      const file = await this.fileAt(connection, copy.path);
      if (file) return { copy, connection, file };
    }
    return null;
  }

  /** Whether a copy is still there and whole; each is looked at once. */
  private look(copy: MediaLibraryItem): Promise<PlacedMedia | null> {
    const connection = this.connections.get(copy.connectionId);
    const look =
      this.looks.get(copy.id) ??
      Promise.resolve(connection && mediaSourceOf(connection).confirm(connection, copy)).then(
        (placed) => placed ?? null,
        (error) => {
          console.warn('[Dependencies] Media copy failed verification:', copy.name, messageOf(error));
          return null;
        },
      );
    this.looks.set(copy.id, look);
    return look;
  }

  private async copy(source: SourceFile, target: TricasterConnection): Promise<void> {
    const { copy, file } = source;
    const { mediaId, tags, virtualFolder, mimeType, duration } = copy;
    const media: NewMedia = {
      name: resolveMediaUploadFileName(copy, file.path),
      collection: collectionOfCopy(virtualFolder),
      size: file.size,
      read: () => file.read(),
      mediaId,
      tags,
    };
    const destination = mediaSourceOf(target);
    const alike = await destination.alike?.(target, media);
    // A file with the same contents on the target is only registered, not sent again.
    const isThere = alike && (await this.isLike(source, target, alike));
    const placed = isThere ? alike : await destination.place(target, media);
    const { path, name, size } = placed;
    const { collection } = media;
    // The new row carries the source's media id, so the next run finds both as copies of one
    // medium.
    const known = { mediaId, name, size, virtualFolder: collection, tags, mimeType, duration, source: 'uploaded' };
    const item = this.service.upsertMediaLibraryItem(this.userId, null, target.id, path, known);
    this.service.updateLastConnected(target.id);
    this.published.push(item);
    this.onPublished(item);
  }

  private readonly isLocal = ({ connectionId }: MediaLibraryItem): boolean => {
    const connection = this.connections.get(connectionId);
    return connection !== undefined && sourceTypeOf(connection) === 'local_folder';
  };

  /**
   * A local copy against another gives 0 - 1 = -1 and comes first. Two of a kind give 0 and keep
   * their order, because the sort is stable.
   */
  private readonly localFirst = (one: MediaLibraryItem, other: MediaLibraryItem): number =>
    Number(this.isLocal(other)) - Number(this.isLocal(one));
}

/**
 * Entries that yield no id are dropped and repeated ones merge, so a medium named twice in one
 * list counts once.
 */
const mediaIdsIn = (given: unknown): Set<string> =>
  new Set(
    listOf(given)
      .map(normalizeMediaId)
      .filter((id) => id !== null),
  );
