import { EngineClient } from '@lumivane/tessik-client/client';
import type { EngineSupervisor } from './supervisor.ts';

const READY_LIMIT_MS = 25_000;
/** The engine's process waits a minute for its next client, so this one lets go of it first. */
const IDLE_MS = 45_000;

interface Connection {
  client: EngineClient;
  end(): void;
  idle?: NodeJS.Timeout;
  runs: number;
}

export type SharedClient = ReturnType<typeof createSharedClient>;

/** The main process's own client of the engine: one for all who need it, and none while nobody does. */
export function createSharedClient(
  engine: Pick<EngineSupervisor, 'status' | 'onStatus' | 'connect'>,
  hostIdleMs: number,
) {
  let current: Connection | undefined;

  function connect(): Connection {
    const client = new EngineClient({ role: 'main', clientId: 'main-ai' });
    const noteFailure = () => {
      const { state, lastExit } = engine.status();
      if (state === 'failed') client.markFailed(lastExit?.message);
    };
    const stopStatus = engine.onStatus(noteFailure);
    const disconnect = engine.connect(
      (port, gen) => void client.attachPort(port, gen).catch((error) => console.error('[music] attach failed', error)),
      'main-ai',
    );
    noteFailure();
    const end = () => {
      stopStatus();
      disconnect();
      client.close();
    };
    return { client, end, runs: 0 };
  }

  function discard(connection: Connection): void {
    clearTimeout(connection.idle);
    if (current === connection) current = undefined;
    connection.end();
  }

  async function ready(client: EngineClient): Promise<void> {
    const late = Promise.withResolvers<void>();
    const timer = setTimeout(() => late.reject(new Error('music engine did not become ready')), READY_LIMIT_MS);
    try {
      await Promise.race([client.whenReady(), late.promise]);
    } finally {
      clearTimeout(timer);
    }
  }

  return {
    async use<T>(run: (client: EngineClient) => Promise<T> | T): Promise<T> {
      // It was given up together with an engine that has been started again.
      if (current?.client.state === 'failed' && engine.status().state !== 'failed') discard(current);
      current ??= connect();
      const connection = current;
      clearTimeout(connection.idle);
      connection.runs++;
      try {
        await ready(connection.client);
        return await run(connection.client);
      } finally {
        connection.runs--;
        if (connection.runs === 0 && current === connection)
          connection.idle = setTimeout(discard, Math.min(IDLE_MS, hostIdleMs), connection).unref();
      }
    },
    disconnect: () => void (current && discard(current)),
  };
}
