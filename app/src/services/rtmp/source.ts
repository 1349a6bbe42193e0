/*
 * Finds the name and address under which an output can be received over NDI. The source the
 * service itself knows for the output is preferred when it has both; otherwise the listed sources
 * are searched by name.
 */
import type { NdiSource } from '../../../shared/outputs.ts';
import { sourceNamed } from '../../ndi/discovery/sources.ts';
import type { NdiService } from '../../ndi/NdiService.ts';
import { ServiceError } from '../../utils/errors.ts';

export type OutputSources = Pick<NdiService, 'getStatus' | 'getOutputSource' | 'listSources' | 'refresh'>;

/** The NDI source that an output is seen as, with its address. Looks again once before it gives up. */
export async function resolveOutputSource(ndi: OutputSources, outputId: string): Promise<Required<NdiSource>> {
  const name = ndi.getStatus().outputs[outputId as 'render1']?.sourceName ?? '';
  let source = search(ndi, outputId, name);
  if (!source) {
    // A failed refresh is ignored, since the second search decides whether the source is there.
    await ndi.refresh().catch(() => {});
    source = search(ndi, outputId, name);
  }
  if (source?.name && source.urlAddress) return { name: source.name, urlAddress: source.urlAddress };
  throw new ServiceError(`The direct NDI source for ${name || outputId} is not available.`, {
    code: 'RTMP_NDI_SOURCE_UNAVAILABLE',
  });
}

function search(ndi: OutputSources, outputId: string, name: string): NdiSource | undefined {
  const own = ndi.getOutputSource(outputId);
  if (own?.name && own.urlAddress) return own;
  const sources = ndi.listSources();
  // The full name is tried first, then the part in brackets: Render 1 also finds STUDIO (Render
  // 1). An empty name matches nothing in this second step.
  return sourceNamed(sources, name) ?? sources.find((source) => name && source.name.endsWith(`(${name})`));
}
