import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isInstalled } from './installed.ts';
import { evaluate, type Fields, type Protocol } from './protocol.ts';
import { isFull } from './room.ts';

/** A small extension that does what the protocol lacks: plain windows at exact places, and news of them. */
export interface Helper {
  readonly folder: string;
  evaluate(expression: string): Promise<unknown>;
}

export interface HelperFiles {
  manifest: Fields;
  /** By name. `worker.js` reports through `tell`. */
  files: Record<string, string>;
  /** It broke down and has begun anew, without what it had been told. */
  onRestart?(): void;
}

const forWindows: HelperFiles = {
  manifest: {
    permissions: ['idle', 'notifications', 'power', 'system.display'],
    // For the icon of notifications.
    host_permissions: ['http://app.lumivane.localhost/*'],
  },
  files: {
    'worker.js': `for (const name of ['onFocusChanged', 'onBoundsChanged'])
  chrome.windows[name].addListener((value) => globalThis.tell?.(JSON.stringify({ name, value })));
chrome.tabs.onAttached.addListener(async (_, { newWindowId: value }) => {
  const { type } = await chrome.windows.get(value);
  if (type === 'normal') globalThis.tell?.(JSON.stringify({ name: 'onMadeTab', value }));
});
chrome.system.display.onDisplayChanged.addListener(() => globalThis.tell?.('{"name":"onDisplayChanged"}'));
chrome.notifications.onClicked.addListener((value) => globalThis.tell?.(JSON.stringify({ name: 'onClicked', value })));
`,
  },
};

/**
 * By it the browser gives the helper the id that the installed application will have, and desktops know the plain windows of
 * the first start. Later the browser would take these for the application's own, and move no page out of them.
 */
const FIRST_KEY = 'XrassCAhn4B4mzSv2Yq7Prs3s2QMAUESGovL4jjtwK8=';

const forFirstWindows: HelperFiles = { ...forWindows, manifest: { ...forWindows.manifest, key: FIRST_KEY } };

interface Worker {
  target: string;
  session: string;
  isUp: boolean;
  /** Rejects when it breaks down, as it does with the browser's network process; its orders are never answered then. */
  lost: Promise<never>;
  lose(): void;
}

/** How long a worker may take to start at the first try. There is no news of one that breaks down before it is found. */
const START_TIME = 3000;
const LONGEST_START = 60_000;

/** The worker has taken an order with it, carried out or not. */
export class HelperLost extends Error {}

export async function loadHelper(
  protocol: Protocol,
  profile: string,
  hear: (news: { name: string; value: unknown }) => void,
  { manifest, files, onRestart }: HelperFiles = isInstalled(profile, 'kept') ? forWindows : forFirstWindows,
): Promise<Helper> {
  const path = join(profile, 'helper');
  mkdirSync(path, { recursive: true });
  // Imported by its name, this module would hold up the browser's launch.
  const { hash } = process.getBuiltinModule('node:crypto');
  // The browser goes on with the worker that it knows by this name.
  const worker = `worker-${hash('sha256', files['worker.js']!).slice(0, 12)}.js`;
  const common = { manifest_version: 3, name: 'Lumivane', version: '1', background: { service_worker: worker } };
  writeFileSync(join(path, 'manifest.json'), JSON.stringify({ ...common, ...manifest }));
  for (const [name, text] of Object.entries(files))
    writeFileSync(join(path, name === 'worker.js' ? worker : name), text);

  let extension = '';
  let current: Worker | undefined;
  let wasUp = false;
  /** Loaded again, the extension gets a new worker, and the browser refuses all orders of the one before. */
  const replaced = new Set<string>();
  async function start(patience = START_TIME): Promise<Worker> {
    extension = (await protocol.send('Extensions.loadUnpacked', { path })).id;
    return meet(patience);
  }
  async function meet(patience: number): Promise<Worker> {
    const late = AbortSignal.timeout(patience);
    while (!late.aborted) {
      try {
        return await greet(late);
      } catch (error) {
        if (!(error instanceof HelperLost)) throw error;
        // Loaded again, it breaks down once more at that, and comes back by itself.
        if (patience === START_TIME) break;
      }
    }
    // It would never come up. One that was up before comes back when there is room again.
    if (!wasUp && isFull(profile)) throw new Error('The disk is full.');
    return start(Math.min(2 * patience, LONGEST_START));
  }
  async function greet(late: AbortSignal): Promise<Worker> {
    const { promise: lost, reject } = Promise.withResolvers<never>();
    lost.catch(() => {});
    const lose = () => reject(new HelperLost('The browser’s helper broke down. Please try again.'));
    late.addEventListener('abort', lose);
    const send: Protocol['send'] = (...order) => Promise.race([protocol.send(...order), lost]);
    try {
      const worker = { ...(await attachToWorker(send, extension, replaced)), isUp: false, lost, lose };
      current = worker;
      await send('Runtime.addBinding', { name: 'tell' }, worker.session);
      // The worker gets its extension interface a moment after it starts.
      while (!(await ask(worker, 'Boolean(globalThis.chrome?.windows?.create)'))) await sleep(3);
      worker.isUp = wasUp = true;
      return worker;
    } finally {
      late.removeEventListener('abort', lose);
    }
  }
  const ask = ({ session, lost }: Worker, expression: string) =>
    Promise.race([evaluate(protocol, session, expression), lost]);

  let running = start();
  function goOn(next: Promise<Worker>): void {
    running = next;
    running.then(onRestart, (error) => console.error(error.message));
  }
  protocol.on(({ method, params, sessionId }) => {
    if (!current || sessionId !== current.session) return;
    if (method === 'Runtime.bindingCalled') hear(JSON.parse(params.payload));
    if (method !== 'Inspector.targetCrashed') return;
    current.lose();
    if (current.isUp) goOn(start());
  });
  async function evaluateInWorker(expression: string): Promise<unknown> {
    const worker = await running;
    try {
      return await ask(worker, expression);
    } catch (error) {
      if (!(error instanceof Error && error.message.startsWith('Error: No SW'))) throw error;
    }
    if (worker === current) {
      replaced.add(worker.target);
      goOn(meet(START_TIME));
    }
    return evaluateInWorker(expression);
  }
  await running;
  return { folder: path, evaluate: evaluateInWorker };
}

async function attachToWorker(send: Protocol['send'], extension: string, replaced: Set<string>) {
  for (;;) {
    const { targetInfos } = await send('Target.getTargets');
    const found = targetInfos.find(
      ({ type, url, targetId }: Fields) =>
        type === 'service_worker' && url.includes(extension) && !replaced.has(targetId),
    );
    try {
      if (found) {
        const { sessionId } = await send('Target.attachToTarget', { targetId: found.targetId, flatten: true });
        return { target: found.targetId as string, session: sessionId as string };
      }
    } catch (error) {
      // Loaded again meanwhile, the extension gets another worker.
      if (!(error instanceof Error && error.message.includes('No target with given id'))) throw error;
    }
    await sleep(3);
  }
}
