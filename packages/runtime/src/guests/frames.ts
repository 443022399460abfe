import { evaluate, type Fields, type Instance, type ProtocolEvent } from '../browser/index.ts';
import type { Guest, GuestFrame, GuestScript } from './types.ts';

interface Document {
  url: string;
  parentId?: string;
  /** Keys of the worlds that scripts run in. */
  worlds: string[];
}

/** A guest's frames: their addresses, and the scripts in them. Frames of other sites each have a session of their own. */
export function followFrames(browser: Instance, guest: Guest, scripts: ReadonlySet<GuestScript>) {
  const documents = new Map<string, Document>();
  const worlds = new Map<string, { script: GuestScript; frame: GuestFrame }>();

  function forget(frameId: string): void {
    for (const key of documents.get(frameId)?.worlds ?? []) worlds.delete(key);
    documents.delete(frameId);
    for (const [id, { parentId }] of documents) if (parentId === frameId) forget(id);
  }

  async function inject(script: GuestScript, session: string, frameId: string, document: Document): Promise<void> {
    const started = Promise.withResolvers<number>();
    function checkDocument(): void {
      if (documents.get(frameId) !== document) throw new Error('The document is gone.');
    }
    const frame: GuestFrame = {
      guest,
      url: document.url,
      isMain: !document.parentId,
      async evaluate(expression, options) {
        // Before that it would run among the page's own scripts.
        const contextId = await started.promise;
        // Another process counts its contexts from one again.
        checkDocument();
        return evaluate(browser, session, expression, { contextId, ...options });
      },
    };

    /** Gives the context of the script's world as soon as the script is on its way there. */
    async function start(source: string): Promise<number> {
      const worldName = script.world;
      const world = await browser.send('Page.createIsolatedWorld', { frameId, worldName }, session);
      const contextId: number = world.executionContextId;
      checkDocument();
      document.worlds.push(`${session} ${contextId}`);
      worlds.set(`${session} ${contextId}`, { script, frame });
      // Without the Runtime domain a binding reaches only the worlds that exist.
      const bound = browser.send('Runtime.addBinding', { name: 'post', executionContextName: worldName }, session);
      Promise.all([bound, evaluate(browser, session, source, { contextId })]).catch(() => {});
      return contextId;
    }

    const source = script.source(frame);
    if (source === null) return;
    started.resolve(start(source));
    await started.promise;
  }

  function navigated({ id, parentId, url }: Fields, session: string): void {
    forget(id);
    const document = { url, parentId, worlds: [] };
    documents.set(id, document);
    // It fails for a document that is replaced at once.
    for (const script of scripts) inject(script, session, id, document).catch(() => {});
  }

  return {
    has: (frameId: string): boolean => documents.has(frameId),

    /** The address of the document in a frame, or around it. */
    urlOf(frameId: string, around: boolean): string {
      const document = documents.get(frameId);
      const parent = documents.get(document?.parentId ?? '');
      return (around || !/^https?:/.test(document?.url ?? '') ? parent : document)?.url ?? '';
    },

    hear({ method, params, sessionId }: ProtocolEvent): void {
      if (method === 'Page.frameNavigated') navigated(params.frame, sessionId!);
      else if (method === 'Page.frameDetached' && params.reason === 'remove') forget(params.frameId);
      else if (method === 'Page.frameAttached' && !documents.has(params.frameId))
        documents.set(params.frameId, { url: '', parentId: params.parentFrameId, worlds: [] });
      else if (method === 'Runtime.bindingCalled') {
        const world = worlds.get(`${sessionId} ${params.executionContextId}`);
        world?.script.onMessage?.(params.payload, world.frame);
      }
    },
  };
}
