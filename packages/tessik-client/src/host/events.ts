/*
 * Passes the engine's events on to the ports that should hear them. `tell` handles meters and
 * progress apart and sends the rest through `isFor`, which goes by the feeds, topics and projects
 * a port holds. Meter layouts are remembered for each project until `forget` drops them, so a port
 * that starts listening late can still be given the strips.
 */
import type { EngineEvent } from '@lumivane/core/music';
import type { ClientPort } from './client-port.ts';

type Meters = Extract<EngineEvent, { ev: 'meters' }>;

/** Decides which ports hear of what happens in the engine. */
export function createRouter(
  clients: ReadonlySet<ClientPort>,
  ownerOf: (handle: number) => [ClientPort, number] | undefined,
) {
  /** What each project's meters stand for, since a frame names its strips only when they have changed. */
  const layouts = new Map<string, Pick<Meters, 'layout' | 'strips' | 'kinds'>>();

  function tellMeters(event: Meters, bin: Uint8Array | undefined): void {
    const { project, layout, strips, kinds, ...frame } = event;
    if (strips) layouts.set(project, { layout, strips, ...(kinds && { kinds }) });
    const known = layouts.get(project);
    for (const client of clients) {
      if (!client.hears(project, 'meters')) continue;
      // A port gets the strips once for a layout. With layout 1 remembered and nothing noted for
      // the port, this frame carries strips and kinds, and the next one of layout 1 goes without.
      // While the remembered layout is another, nothing is noted, so the strips remain due.
      const isNew = client.metersLayout.get(project) !== layout && known?.layout === layout;
      if (isNew) client.metersLayout.set(project, layout);
      client.port.post({ t: 'ev', ...frame, project, layout, ...(isNew && known), ...(bin && { bin }) });
    }
  }

  function isFor(client: ClientPort, event: EngineEvent): boolean {
    switch (event.ev) {
      case 'engine':
        return true;
      case 'library':
      case 'separate':
        return client.feeds.has(event.ev);
      case 'position':
      case 'spectrum':
        return client.hears(event.project, event.ev);
      case 'recording':
        return event.kind === 'levels' ? client.hears(event.project, event.ev) : client.projects.has(event.project);
      default:
        return 'project' in event && client.projects.has(event.project);
    }
  }

  return {
    tell(event: EngineEvent, bin?: Uint8Array): void {
      if (event.ev === 'meters') {
        tellMeters(event, bin);
        return;
      }
      if (event.ev === 'progress') {
        // The engine's handle is swapped for the id that the asking port gave its request. An
        // event without an owner is dropped.
        const [client, id] = ownerOf(event.id) ?? [];
        if (client && id !== undefined) client.port.post({ t: 'ev', ...event, id });
        return;
      }
      for (const client of clients)
        if (isFor(client, event)) client.port.post({ t: 'ev', ...event, ...(bin && { bin }) });
    },
    forget: (project: string) => void layouts.delete(project),
  };
}
