import { Agent, fetch as fetchThrough, type RequestInit as ThroughInit } from 'undici';
import { publicLookup, refuseLocalHost } from './publicNetwork.ts';

/** Connects to public hosts alone. */
export const publicDispatcher = new Agent({ connect: { lookup: publicLookup() } });

/** The platform's `fetch`, for addresses that strangers choose. */
export const publicFetch = (async (address: string, init: ThroughInit) => {
  refuseLocalHost(new URL(address));
  return fetchThrough(address, { ...init, dispatcher: publicDispatcher });
}) as unknown as typeof fetch;
