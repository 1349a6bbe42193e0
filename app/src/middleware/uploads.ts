import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import multer from 'multer';

const MIB = 1024 * 1024;
const STAGING_FOLDER = join(tmpdir(), 'torva-media-uploads');

/** Small single files (fonts, logos, template packages), kept in memory. */
export const upload = multer({ limits: { fileSize: 50 * MIB }, defParamCharset: 'utf8' });

mkdirSync(STAGING_FOLDER, { recursive: true });

/** Media files, staged on disk; the routes that take them remove them. */
export const mediaUpload = multer({
  storage: multer.diskStorage({
    destination: STAGING_FOLDER,
    filename: (_request, _file, name) => name(null, `${Date.now()}-${randomBytes(8).toString('hex')}`),
  }),
  limits: { fileSize: Number(process.env.TORVA_MEDIA_UPLOAD_LIMIT_BYTES) || 5 * 1024 * MIB, files: 20 },
  defParamCharset: 'utf8',
});
