import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { DeviceHub, OfferedDevice } from '@lumivane/ai/bots/devices';
import type { PhoneTiming } from '@lumivane/ai/messages';
import {
  PassThrough,
  type PhoneNative,
  type PhoneReplayed,
  type PhoneRouteStore,
  type PhoneRunner,
  type PhoneRunnerOptions,
  type PhoneToolOptions,
  type PhoneTurnOutcome,
} from '@lumivane/ai/phone';
import { mt } from '@lumivane/core/i18n';
import { guardedNative, nativeOf } from './natives.ts';
import { routesOf } from './routes.ts';

/** A phone that does not tell its roads by then is not waited for: the conversation begins without them. */
const LEAD_MS = 2500;
const STOP_MS = 1000;
/** A line that breaks off comes back in seconds, or not soon. */
const BACK_MS = 8000;

export interface PhoneControlPorts {
  hub: Pick<DeviceHub, 'list' | 'call' | 'onChange'>;
  createRunner(native: PhoneNative, options: PhoneRunnerOptions): PhoneRunner;
  /** Whether this computer's own agents may operate phones. */
  isOn(): boolean;
  /** Whether a paired device may command this computer. One that may not gets nothing of its agents either. */
  mayOperate(device: string): boolean;
  /** The device that the user has chosen, where several are connected. */
  chosen(): string | undefined;
  onChange?(): void;
}

interface Phone {
  native: PhoneNative;
  routes: PhoneRouteStore;
  runner?: PhoneRunner;
}

/** Operates the connected phones for the conversations of this computer: one runner for each connection. */
export function createPhoneControl({ hub, createRunner, isOn, mayOperate, chosen, onChange }: PhoneControlPorts) {
  const phones = new Map<string, Phone>();
  const runners = () => [...phones.values()].flatMap(({ runner }) => runner ?? []);
  function tellAll(tell: (runner: PhoneRunner) => void): void {
    for (const runner of runners()) tell(runner);
  }

  const stopListening = hub.onChange(() => {
    const connected = new Set(hub.list().map(({ id }) => id));
    // With the connection go its readings, and what the user has allowed in it.
    for (const id of phones.keys()) if (!connected.has(id)) phones.delete(id);
    onChange?.();
  });

  function phoneOf(id: string): Phone {
    let phone = phones.get(id);
    if (!phone) {
      // Bots have a switch of their own.
      const native = guardedNative(nativeOf(hub, id), () => refuseWithdrawn(id, true));
      phone = { native, routes: routesOf(hub, id) };
      phones.set(id, phone);
    }
    return phone;
  }

  function runnerOf(id: string): PhoneRunner {
    const phone = phoneOf(id);
    const native = guardedNative(phone.native, () => refuseWithdrawn(id, isOn()));
    phone.runner ??= createRunner(native, { remote: true, routes: phone.routes, onChange });
    return phone.runner;
  }

  /** The phones that may be operated, the chosen one first. */
  function usable(): OfferedDevice[] {
    const allowed = hub.list().filter(({ kind, device }) => kind === 'phone' && mayOperate(device));
    return allowed.sort((a, b) => Number(b.device === chosen()) - Number(a.device === chosen()));
  }

  const connectedPhone = (): OfferedDevice | null => usable()[0] ?? null;
  const remotePhone = (): OfferedDevice | null => (isOn() ? connectedPhone() : null);

  /** The user may switch it off in the middle of a turn. One that is gone says so itself. */
  function refuseWithdrawn(id: string, isWanted: boolean): void {
    const phone = hub.list().find((one) => one.id === id);
    if (phone && !(isWanted && mayOperate(phone.device)))
      throw new PassThrough(mt('用户关掉了手机操作', 'The user has switched phone control off'));
  }

  /** The connection by which a phone can be reached now. It has a new one after each break. */
  async function connectionOf({ id, device }: OfferedDevice, signal?: AbortSignal): Promise<string> {
    const find = () => hub.list().find((one) => one.id === id) ?? usable().find((one) => one.device === device);
    const found = find();
    if (found) return found.id;
    const { promise: back, resolve } = Promise.withResolvers<void>();
    const stopWaiting = hub.onChange(() => find() && resolve());
    const timer = setTimeout(resolve, BACK_MS);
    const end = () => resolve();
    signal?.addEventListener('abort', end);
    await back;
    stopWaiting();
    clearTimeout(timer);
    signal?.removeEventListener('abort', end);
    return find()?.id ?? id;
  }

  return {
    usable,
    connectedPhone,
    remotePhone,
    remoteNative: (id: string): PhoneNative => phoneOf(id).native,
    routes: (id: string): PhoneRouteStore => phoneOf(id).routes,

    tools(options: PhoneToolOptions): AgentTool[] {
      const phone = remotePhone();
      if (!phone) return [];
      return runnerOf(phone.id)
        .tools(options)
        .map((tool) => ({
          ...tool,
          async execute(...call) {
            refuseWithdrawn(phone.id, isOn());
            const id = await connectionOf(phone, call[2]);
            if (id === phone.id) return tool.execute(...call);
            refuseWithdrawn(id, isOn());
            const same = runnerOf(id).tools(options);
            return same.find(({ name }) => name === tool.name)!.execute(...call);
          },
        }));
    },

    resetGuards: (sid: string): void => tellAll((runner) => runner.resetGuards(sid)),
    end: (sid: string): void => tellAll((runner) => runner.end(sid)),
    endLane: (lane: string): void => tellAll((runner) => runner.endLane(lane)),
    newTurn: (sid: string, auto: boolean): void => tellAll((runner) => runner.newTurn(sid, auto)),
    // Each is to hear of it.
    poke: (sid: string): boolean => runners().filter((runner) => runner.poke(sid)).length > 0,

    async replay(
      sid: string,
      task: string,
      { signal, onStart }: { signal?: AbortSignal; onStart?(app: string): void } = {},
    ): Promise<PhoneReplayed | null> {
      const phone = remotePhone();
      if (!phone) return null;
      const late = new AbortController();
      const timer = setTimeout(() => late.abort(), LEAD_MS);
      const given = Promise.withResolvers<null>();
      let isStarted = false;
      // One that has begun ends by itself, and tells how far it came.
      const giveUp = () => void setTimeout(given.resolve, isStarted ? STOP_MS : 0, null);
      late.signal.addEventListener('abort', giveUp);
      signal?.addEventListener('abort', giveUp);
      const started = (app: string) => {
        isStarted = true;
        clearTimeout(timer);
        onStart?.(app);
      };
      const replayed = runnerOf(phone.id).replay(sid, task, {
        signal: signal ? AbortSignal.any([signal, late.signal]) : late.signal,
        onStart: started,
      });
      try {
        return await Promise.race([replayed, given.promise]);
      } finally {
        clearTimeout(timer);
        signal?.removeEventListener('abort', giveUp);
        replayed.catch(() => {});
      }
    },

    async learn(sid: string, task: string, outcome: PhoneTurnOutcome): Promise<void> {
      for (const runner of runners()) await runner.learn(sid, task, outcome).catch(() => {});
    },

    timing(sid: string, call: string): PhoneTiming | undefined {
      for (const runner of runners()) {
        const timing = runner.timing(sid, call);
        if (timing) return timing;
      }
      return undefined;
    },

    /** The apps that the user has allowed on a phone for whole conversations. */
    allowed: (id: string): string[] => [
      ...new Set(
        phones
          .get(id)
          ?.runner?.allowed()
          .map(({ app }) => app),
      ),
    ],
    forgetAllowed: (id: string): void => phones.get(id)?.runner?.forgetAllowed(),
    /** Cards show again in this conversation. */
    endTrust: (sid: string): void => tellAll((runner) => runner.forgetAllowed(sid)),
    /** An app of the phone that is used, as people call it. */
    nameOf(pkg: string): string {
      const phone = remotePhone();
      return (phone && phones.get(phone.id)?.runner?.appName(pkg)) ?? pkg;
    },
    appName: (id: string, pkg: string): string | undefined => phones.get(id)?.runner?.appName(pkg),

    dispose: stopListening,
  };
}
