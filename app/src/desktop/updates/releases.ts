import { basename } from 'node:path';
import { asText, isRecord, recordOf } from '../../utils/looseValues.ts';

/** An installer for this computer. */
export interface UpdateAsset {
  fileName: string;
  url: string;
  /** Empty when the manifest has none that could be right. */
  sha256: string;
  size: number;
  version: string;
}

interface Version {
  numbers: [number, number, number];
  label: string;
}

function parseVersion(text: string): Version | null {
  const [, major, minor = 0, patch = 0, label = ''] =
    /^v?(\d+)(?:\.(\d+))?(?:\.(\d+))?(?:-([a-z\d.-]+))?/i.exec(text.trim()) ?? [];
  return major === undefined ? null : { numbers: [Number(major), Number(minor), Number(patch)], label };
}

/** 1 when the first is newer, -1 when it is older; 0 also when one of them is no version. */
export function compareVersions(one: string, other: string): number {
  const [a, b] = [parseVersion(one), parseVersion(other)];
  if (!a || !b) return 0;
  for (const [place, number] of a.numbers.entries()) {
    if (number !== b.numbers[place]) return Math.sign(number - b.numbers[place]!);
  }
  if (a.label === b.label) return 0;
  if (!a.label || !b.label) return a.label ? -1 : 1;
  return a.label > b.label ? 1 : -1;
}

/** What the manifest calls this kind of computer; null where there are no installers. */
export function platformKey(platform = process.platform, processor = process.arch): string | null {
  if (platform === 'darwin') return processor === 'x64' ? 'mac-x64' : 'mac-arm64';
  return platform === 'win32' ? 'win-x64' : null;
}

export function resolveUpdateAsset(manifest: unknown, base: string, key: string): UpdateAsset | null {
  const { assets, version } = recordOf(manifest);
  const asset = isRecord(assets) ? assets[key] : null;
  if (!isRecord(asset) || !asset.file) return null;
  const fileName = basename(asText(asset.file));
  const digest = asText(asset.sha256).trim().toLowerCase();
  return {
    fileName,
    url: new URL(asText(asset.url) || `/downloads/${encodeURIComponent(fileName)}`, base).href,
    sha256: /^[\da-f]{64}$/.test(digest) ? digest : '',
    size: Number(asset.size) || 0,
    version: asText(asset.version || version),
  };
}
