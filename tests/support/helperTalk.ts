/*
 * Starts a helper process and keeps its messages in one growing list, so that a test can wait for
 * one whether or not it has come already.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { syntheticPlatform } from './paintedPages.ts';

export type Said = Record<string, unknown> & { type: string };

export interface HelperTalk<Command> {
  child: ChildProcess;
  /** Everything it has ever said. */
  said: Said[];
  post(command: Command): void;
  heard(matches: (message: Said) => boolean): Promise<Said>;
}

/** A helper process as the engine runs it, in conversation with a test. */
export function talkTo<Command extends object>(script: URL, env: NodeJS.ProcessEnv = {}): HelperTalk<Command> {
  const child = syntheticPlatform().startHelper(script, { name: 'helper', env });
  const said: Said[] = [];
  child.on('message', (message) => said.push(message as Said));
  return {
    child,
    said,
    post: (command) => void child.send(command),
    async heard(matches) {
      for (;;) {
        // Searches from the start and removes nothing, so an earlier message that matches answers
        // again.
        const message = said.find(matches);
        if (message) return message;
        // The listener that fills `said` was added first, so the message is listed before this
        // wait ends.
        await once(child, 'message');
      }
    },
  };
}
