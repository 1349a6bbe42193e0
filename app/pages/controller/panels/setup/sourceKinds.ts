import type { SourceType } from '../../../../shared/media.ts';

/** In the operator's words; other kinds of sources join here. */
export const KINDS: Record<SourceType, { title: string; what: string }> = {
  local_folder: { title: 'Local Media Folder', what: 'A folder of this computer, or of a disk that it reaches' },
  media_server: { title: 'Media Server', what: 'Another computer with Torva that shares its pool' },
  record_library: { title: 'Record / WebDAV Library', what: 'A library on a server, over HTTPS' },
  tricaster: { title: 'TriCaster', what: 'A switcher: its inputs, layouts, clips and stream' },
  blackmagic_atem: { title: 'Blackmagic ATEM', what: 'A switcher: its inputs and layouts' },
};
