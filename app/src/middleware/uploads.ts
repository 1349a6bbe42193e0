import { randomBytes } from 'node:crypto';
import { createReadStream, type ReadStream } from 'node:fs';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Request, RequestHandler } from 'express';
import multer, { type StorageEngine } from 'multer';
import { codeOf, messageOf, refusal } from '../utils/errors.ts';
import { removeAbandoned } from '../utils/files/onDisk.ts';
import { FairQueue } from '../utils/turns/FairQueue.ts';
import { inOnePiece } from '../utils/web/inOnePiece.ts';
import { inOwnLineUntilAnswered, takeWith } from './ownLine.ts';
import { readInLine } from './strangersInLine.ts';

const MIB = 1024 * 1024;
const STAGING_FOLDER = join(tmpdir(), 'torva-media-uploads');

/** What is said of files past a limit. Callers know these by the status 500. */
const PAST_LIMITS = new Map([
  ['LIMIT_FILE_SIZE', 'File too large'],
  ['LIMIT_FILE_COUNT', 'Too many files'],
  ['LIMIT_UNEXPECTED_FILE', 'Unexpected field'],
]);

/** A form that can't be read is its sender's fault; a disk that takes no more isn't. */
function readingForm(read: RequestHandler): RequestHandler {
  return (request, response, next) =>
    read(request, response, (error?: unknown) => {
      const isOurs = error instanceof Error && 'syscall' in error;
      const pastLimit = PAST_LIMITS.get(codeOf(error) ?? '');
      if (pastLimit) next(refusal(pastLimit, 500));
      else if (!error || isOurs) next(error);
      else next(refusal(`The upload can't be read: ${messageOf(error)}`));
    });
}

const inMemory = (most: number): StorageEngine => ({
  _handleFile({ headers }, { stream }, done) {
    const announced = Number(headers['content-length']) || most;
    inOnePiece(stream, Math.min(announced, most)).then((buffer) => done(null, { buffer, size: buffer.length }), done);
  },
  _removeFile: (_request, _file, done) => done(null),
});

/** One small file, kept in memory, and the few words that go with it. */
const smallFile = (fileSize: number) =>
  multer({
    storage: inMemory(fileSize),
    limits: { fileSize, files: 1, fields: 10, fieldSize: 10_000 },
    defParamCharset: 'utf8',
  });
/** Template packages are the largest. */
const ofAccounts = smallFile(50 * MIB);
const ofGuests = smallFile(5 * MIB);

/** Two at once: one guest alone, who never ends what he brings, mustn't hold up all others. */
const guests = new FairQueue({ atOnce: 2, ofOne: 5, ofAll: 50 });

/** Takes a font, a logo or a template package. Guests bring theirs in turn: together they could fill the memory. */
export function upload(field: string): RequestHandler {
  const [fromAccount, fromGuest] = [readingForm(ofAccounts.single(field)), readingForm(ofGuests.single(field))];
  return (...passing) => {
    if (passing[0].user) inOwnLineUntilAnswered(passing, () => takeWith(fromAccount, passing));
    else readInLine(guests, passing, () => fromGuest(...passing));
  };
}

/** Systems remove old folders from the temporary one, also while this runs. As there, every user has room in it. */
async function makeStagingFolder(): Promise<string> {
  await mkdir(STAGING_FOLDER, { recursive: true });
  await chmod(STAGING_FOLDER, 0o1777).catch(() => {}); // another user has made it
  return STAGING_FOLDER;
}

const mediaFiles = multer({
  storage: multer.diskStorage({
    destination: (_request, _file, into) =>
      void makeStagingFolder().then(
        (folder) => into(null, folder),
        (error) => into(error, ''),
      ),
    filename: (_request, _file, name) => name(null, `${Date.now()}-${randomBytes(8).toString('hex')}`),
  }),
  limits: { fileSize: Number(process.env.TORVA_MEDIA_UPLOAD_LIMIT_BYTES) || 5 * 1024 * MIB, files: 20 },
  defParamCharset: 'utf8',
});

/** Media files, staged on disk; the routes that take them remove them. */
export const mediaUpload = readingForm(mediaFiles.array('files'));

export const removeLeftUploads = () => removeAbandoned(STAGING_FOLDER, /^\d+-[\da-f]+$/);

export type StagedFile = Express.Multer.File;

/** Hands over the staged files of a request. Whatever comes of it, none stays. */
export async function takeStaged<Result>(
  request: Request,
  take: (files: StagedFile[]) => Promise<Result>,
): Promise<Result> {
  const files = (request.files as StagedFile[] | undefined) ?? [];
  return take(files).finally(() => Promise.all(files.map(({ path }) => rm(path, { force: true }))));
}

export const readStaged = ({ path }: StagedFile): ReadStream => createReadStream(path, { highWaterMark: MIB });
