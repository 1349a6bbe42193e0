/** What a render page reads from its own address. */
export interface RenderAddress {
  output: 1 | 2;
  /** An account's render token or a team's broadcast token; without one the page is this studio's own. */
  token: string | null;
  /** Painted into an output: the engine sends the sound and starts the clips. */
  ndi: boolean;
  /** Driven frame by frame by the exporter, apart from the live show. */
  headless: boolean;
  /** A small picture inside a controller: silent, and nothing that others go by. */
  preview: boolean;
  /** Opened by somebody who only looks, with nothing behind the graphics. */
  watched: boolean;
}

export function readAddress({ pathname, search, hash }: Location, output: 1 | 2): RenderAddress {
  const query = new URLSearchParams(search);
  const inPath = /^(?:\/render)?\/[12]\/([^/]+)/i.exec(pathname)?.[1];
  return {
    output,
    token: inPath ? decodeURIComponent(inPath) : query.get('token'),
    ndi: query.get('ndi') === '1',
    headless: query.get('headless') === '1',
    preview: query.get('preview') === '1',
    watched: hash === '#watch',
  };
}
