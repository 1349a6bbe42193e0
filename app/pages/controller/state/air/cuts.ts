import type { LayoutAnswer, RouteAnswer } from '../../../../shared/switchers.ts';
import { ApiError, post, request } from '../../../shared/api.ts';
import { addressOf, connections, isSwitcher, readConnections } from '../../../shared/media/connections.ts';
import { type Cut, cutIn, layoutOf, meantBy } from '../../model/cut.ts';
import { typeOf } from '../../model/rundown.ts';
import { desk } from '../desk.ts';

export function followSwitchers(): void {
  keepSwitchers();
  seekUnknown();
}

/** Rows and keys go by the switchers that the desk knows. */
function keepSwitchers(): void {
  let { list } = connections.get();
  connections.subscribe(() => {
    if (connections.get().list === list) return;
    ({ list } = connections.get());
    desk.set({ switchers: list.filter(isSwitcher) });
  });
}

/** Rows may name a switcher that was added elsewhere, or after this page has asked for all. */
function seekUnknown(): void {
  let { rows } = desk.get();
  let sought = '';
  desk.subscribe(() => {
    if (desk.get().rows === rows) return;
    ({ rows } = desk.get());
    const cuts = rows.filter((row) => typeOf(row) === 'cut').map(cutIn);
    const unknown = cuts
      .filter((cut) => !meantBy(cut, desk.get().switchers ?? []))
      .map(({ switcher }) => switcher.name);
    if (!unknown.length || String(unknown) === sought) return;
    sought = String(unknown);
    readConnections().catch(() => {}); // strangers have none
  });
}

/** Building a layout takes seconds, and the switcher may be busy with another. */
const SLOW_MS = 120_000;

/** Sends a cut to its switcher, for the tab and for rows. */
export async function sendCut(connection: number, cut: Cut): Promise<Pick<LayoutAnswer, 'warning' | 'overtaken'>> {
  const { choice, destination, switcher } = cut;
  if (choice.kind === 'input') {
    const body = { inputId: choice.id, destination };
    return post<RouteAnswer>(`${addressOf(connection)}/switcher-route`, body).catch((error) => {
      // The server knows no reason that an operator would understand.
      throw error instanceof ApiError && error.status === 500 ? new Error(`${switcher.name} did not take it`) : error;
    });
  }
  const body = { layout: layoutOf(cut) };
  return request<LayoutAnswer>(`${addressOf(connection)}/visual-layout`, { body, timeout: SLOW_MS });
}
