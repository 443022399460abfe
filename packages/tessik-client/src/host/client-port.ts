import type { Port } from '../wire/index.ts';

/** One client of the engine's host, and what it holds there. */
export interface ClientPort {
  /** For the log. */
  id: string;
  port: Port;
  /** It has introduced itself. */
  ready: boolean;
  trusted: boolean;
  /** The engine's handles of the requests that it waits for. */
  pending: Map<number, number>;
  projects: Set<string>;
  /** What it has subscribed to, by project. */
  topics: Map<string, Set<string>>;
  /** Events that belong to no project. */
  feeds: Set<'library' | 'separate'>;
  /** The layout of each project's meters that it was told last. */
  metersLayout: Map<string, number>;
  hears(project: string, topic: string): boolean;
}

export function createClientPort(port: Port, id: string, trusted: boolean): ClientPort {
  const client: ClientPort = {
    id,
    port,
    ready: false,
    trusted,
    pending: new Map(),
    projects: new Set(),
    topics: new Map(),
    feeds: new Set(),
    metersLayout: new Map(),
    hears: (project, topic) => client.projects.has(project) && client.topics.get(project)?.has(topic) === true,
  };
  return client;
}
