/** What a mail names never makes the server read a file of its own or fetch an address. */
export const NOTHING_FROM_HERE = { disableFileAccess: true, disableUrlAccess: true };

/** Providers block whoever signs in anew for each mail of a broadcast. */
export const ONE_CONNECTION = { pool: true, maxConnections: 1, maxRequeues: 1 } as const;
