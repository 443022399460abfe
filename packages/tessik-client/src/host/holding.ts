import type { OpenProject, Reply } from '@lumivane/core/music';
import type { ClientPort } from './client-port.ts';

interface Project {
  path: string;
  /** Runs while no port holds the project. */
  orphan?: NodeJS.Timeout;
}

const ORPHAN_MS = 30_000;
/** A page that loads anew is back by then. Whoever has closed it wants to hear the song no more, nor to be recorded. */
const SILENT_MS = 3000;

export interface HoldingPorts {
  clients: ReadonlySet<ClientPort>;
  /** Asks the engine. */
  ask(method: string, params: object): Promise<unknown>;
  isStopping(): boolean;
  /** A project has been closed for everybody. */
  forgotten(project: string): void;
  log(line: string): void;
}

/** Knows which ports hold a project, and closes it a while after the last one has gone. */
export function createHolding({ clients, ask, isStopping, forgotten, log }: HoldingPorts) {
  const projects = new Map<string, Project>();
  let opening = 0;
  let whenOpened: (() => void)[] = [];

  const isHeld = (project: string) => clients.values().some((client) => client.projects.has(project));
  const openingsDone = () => new Promise<void>((done) => (opening > 0 ? whenOpened.push(done) : done()));

  function forget(project: string): void {
    clearTimeout(projects.get(project)?.orphan);
    projects.delete(project);
    forgotten(project);
    for (const client of clients) letGo(client, project);
  }

  function letGo(client: ClientPort, project: string): void {
    client.projects.delete(project);
    client.topics.delete(project);
    client.metersLayout.delete(project);
  }

  /** Somebody may be about to open it again: a page that loads anew, or a window after the engine's restart. */
  function expectHolder(project: string): void {
    const entry = projects.get(project);
    if (!entry || isStopping() || isHeld(project)) return;
    clearTimeout(entry.orphan);
    const close = () => closeUnheld(project).catch((error) => log(`${entry.path}: ${error}`));
    const silence = async () => {
      await ask('record.stop', { project });
      // Inputs can be heard while the song stands.
      if (!isHeld(project)) await ask('audio.stop', { project });
    };
    entry.orphan = setTimeout(() => {
      silence().catch((error) => log(`${entry.path}: ${error}`));
      entry.orphan = setTimeout(close, ORPHAN_MS - SILENT_MS);
    }, SILENT_MS);
  }

  /** Saves and closes a project unless a port holds it. One that can't be saved stays open, and is tried again. */
  async function closeUnheld(project: string): Promise<void> {
    await openingsDone();
    if (!projects.has(project) || isHeld(project)) return;
    try {
      await ask('project.close', { project });
      forget(project);
    } catch (error) {
      expectHolder(project);
      throw error;
    }
  }

  function opened(client: ClientPort, answer: Reply): void {
    if (answer.ok) {
      const { project, path } = answer.result as OpenProject;
      projects.set(project, { ...projects.get(project), path });
      if (clients.has(client)) {
        client.projects.add(project);
        clearTimeout(projects.get(project)?.orphan);
      } else expectHolder(project);
    }
    opening--;
    if (opening > 0) return;
    const waiting = whenOpened;
    whenOpened = [];
    for (const done of waiting) done();
  }

  return {
    all: () => Array.from(projects, ([project, { path }]) => ({ project, path })),
    pathOf: (project: string): string | undefined => projects.get(project)?.path,
    isHeld,
    openingsDone,
    /** A request is on its way that opens a project; `opened` takes its answer. */
    beginOpening(): void {
      opening++;
    },
    opened,
    forget,
    letGo,
    expectHolder,
    closeUnheld,
    /** From now on nothing is closed for want of a holder. */
    keepAll(): void {
      for (const { orphan } of projects.values()) clearTimeout(orphan);
    },
    clear: (): void => projects.clear(),
  };
}
