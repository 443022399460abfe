/*
 * Answers the requests that concern the host as a whole: greeting a client, its subscription and
 * the snapshot it starts from, settings and limits, push, stopping everything, and usage. A
 * client's hello and subscription both return the event number that the host has reached, and the
 * snapshot carries one too, so that lists and events can be fitted together. Changed settings and
 * limits go to the store first and then to the copy that the running host holds.
 */
import { type BotRequests, DEFAULT_HOST_SETTINGS, type HostSettings } from '@lumivane/core/bots';
import { isRecord, recordOf } from '@lumivane/core/formats';
import { usageReport } from '../usage/index.ts';
import { noteChat } from './chats/chat-log.ts';
import { shownChat } from './chats/inbox.ts';
import type { Subscription } from './clients.ts';
import { type Engine, thisHost, writeAudit } from './engine.ts';
import { HostError, idOf, numberOf, type Params, textOf, textsOf, wholeOf } from './params.ts';
import { renameClaims } from './placement/definitions.ts';
import type { Handlers } from './requests.ts';
import { rulesView } from './rules.ts';
import { screensOf } from './screens/screens.ts';
import { listEntry, summaryChanged } from './status.ts';
import { resumeAll, stopAll } from './stopping.ts';

const PROTO = 1;
const DAY = 24 * 60 * 60_000;
const CAPS = ['remote-v1', 'search-v1', 'queue-v1'];

/**
 * What a client may offer depends on what this computer has. If its info can't be had, the desktop
 * counts as missing and the greeting still succeeds.
 */
async function capsOf({ ports }: Engine): Promise<string[]> {
  const computer = ports.computer({ kind: 'local' });
  const hasDesktop = await computer.info().then(
    ({ caps }) => caps.desktopControl,
    () => false,
  );
  return [
    ...CAPS,
    ...(computer.screens ? ['screens-v1'] : []),
    ...(ports.push ? ['push-v1'] : []),
    ...(hasDesktop ? ['desktop-v1'] : []),
    ...(computer.phone ? ['phone-v1'] : []),
  ];
}

async function settingsOf({ ports }: Engine): Promise<ReturnType<BotRequests['host.settings.get']>> {
  const fakeIp = await ports.web.fakeIp().catch(() => false);
  return {
    settings: await ports.store.settings(),
    limits: await ports.store.limits(),
    ...(fakeIp && { fakeIp }),
  };
}

function changedSettings(old: HostSettings, patch: Params): HostSettings {
  const notify = recordOf(patch.notify);
  // What the patch leaves out stays as it was. Anything given other than `true` itself turns the
  // flag off, even the string 'true'.
  const flag = (value: unknown, current: boolean) => (value === undefined ? current : value === true);
  return {
    name: textOf(patch.name, 200).trim() || old.name,
    dedicated: flag(patch.dedicated, old.dedicated),
    notify: {
      needsYou: flag(notify.needsYou, old.notify.needsYou),
      result: flag(notify.result, old.notify.result),
      problem: flag(notify.problem, old.notify.problem),
    },
    auditDays: wholeOf(patch.auditDays, 1, 3650, old.auditDays),
  };
}

/** Only numbers that the limits have, and none that would mean never or always. */
function mergeLimits<Limits extends object>(old: Limits, patch: Params): Limits {
  // Walks the old limits and not the patch, so unknown keys fall away. Over `{ a: 1, b: { c: 2 }
  // }`, the patch `{ a: 5, z: 3 }` gives `{ a: 5, b: { c: 2 } }`.
  const merged = Object.entries(old).map(([key, value]) => {
    const next = Object.hasOwn(patch, key) ? patch[key] : undefined;
    if (isRecord(value)) return [key, mergeLimits(value, recordOf(next))];
    return [key, wholeOf(next, 1, 1_000_000, value as number)];
  });
  return Object.fromEntries(merged) as Limits;
}

export const hostRequests: Handlers = {
  async 'host.hello'(host, { client: given }, client) {
    const { name, kind, caps } = recordOf(given);
    client.info = {
      name: textOf(name, 200),
      kind: kind === 'remote' || kind === 'client' ? kind : 'window',
      caps: textsOf(caps, 100),
    };
    const offered = await capsOf(host);
    return {
      host: thisHost(host),
      proto: PROTO,
      you: client.device,
      client: client.id,
      seq: host.clients.seq(),
      caps: offered,
      boot: host.boot,
    };
  },

  'host.subscribe'(host, params, client) {
    const since = numberOf(params.since) ?? host.clients.seq();
    const sub: Subscription = { since, chats: textsOf(params.chats, 50), deltas: params.deltas === true };
    const reset = host.clients.subscribe(client, sub);
    for (const id of sub.chats) {
      const live = host.current?.chats.get(id);
      // Opening a chat counts as reading it, but other kinds of attention stay, since looking does
      // not settle them.
      if (live?.chat.attention !== 'unread') continue;
      live.chat.attention = undefined;
      noteChat(host.current!, live);
    }
    return { seq: host.clients.seq(), ...(reset && { reset }) };
  },

  async 'host.snapshot'(host) {
    // Before everything else: what comes while the lists are read is sent again rather than lost.
    const seq = host.clients.seq();
    // Held in a constant, so that the whole answer speaks of one library even if the host changes
    // to another during the reads below.
    const library = host.current;
    // An empty list would look as if there were no bots any more.
    if (host.failure) throw new HostError('offline', host.failure);
    if (!library) return { bots: [], chats: [], routines: [], pending: [], seq, host: host.status };
    const routines = await library.vs.routines();
    const { broken } = await rulesView(library);
    return {
      bots: [...library.bots.values()].map((entry) => listEntry(library, entry)),
      chats: [...library.chats.values()].map(({ chat }) => shownChat(library, chat)),
      routines,
      pending: [...library.cards.values()],
      seq,
      host: host.status,
      ...(broken && { rulesBroken: broken }),
      screens: (screensOf(host)?.states() ?? []).filter(({ botId }) => library.bots.has(botId)),
    };
  },

  'host.settings.get': (host) => settingsOf(host),

  async 'host.settings.set'(host, params, { device }) {
    const { store } = host.ports;
    if (params.settings !== undefined) {
      // The defaults lie beneath, so a field that the stored settings lack still has a value to
      // compare and keep.
      const old = { ...DEFAULT_HOST_SETTINGS, ...(await store.settings()) };
      const next = changedSettings(old, recordOf(params.settings));
      await store.saveSettings(next);
      // Set after the save, so that a save that throws leaves the running host with its old
      // settings.
      host.settings = next;
      // The new name is stored by now, so a failure here is logged and the request still succeeds.
      if (next.name !== old.name && host.current)
        await renameClaims(host.current).catch((error) => host.ports.log('bot-rename', String(error).slice(0, 300)));
    }
    if (params.limits !== undefined) {
      const before = await store.limits();
      const after = mergeLimits(before, recordOf(params.limits));
      await store.saveLimits(after);
      host.limits = after;
      if (host.current) await writeAudit(host.current, { by: device, k: 'limits', before, after });
    }
    summaryChanged(host);
    return settingsOf(host);
  },

  'host.presence'(_host, { active }, client) {
    client.active = active === true;
  },

  async 'host.push'({ ports }, { on }, { device }) {
    // `remote:ab` is kept as `ab`; a device without that prefix keeps its id as it is.
    const id = device.replace(/^remote:/, '');
    const devices = await ports.store.pushDevices.get();
    const answer = async (isOn: boolean) => {
      const link = isOn && (await ports.push?.link(id));
      return { on: isOn, ...(link && { link }) };
    };
    // Without a boolean this is a question, and nothing is stored.
    if (typeof on !== 'boolean') return answer(devices.includes(id));
    const others = devices.filter((other) => other !== id);
    // The id was taken out above before it is added here, so turning push on twice leaves one
    // entry.
    await ports.store.pushDevices.set(on ? [...others, id] : others);
    return answer(on);
  },

  'host.stopAll': (host, _params, { device }) => stopAll(host, device),
  'host.resumeAll': (host, _params, { device }) => resumeAll(host, device),

  'catalog.get': ({ options }) => options.catalog?.() ?? {},

  async 'usage.get'({ ports }, params) {
    const days = wholeOf(params.days, 1, 366, 1);
    const now = ports.clock.now();
    const month = new Date(now);
    month.setDate(1);
    month.setHours(0, 0, 0, 0);
    // The report needs the whole month as well as the asked days, so the earlier start wins. With
    // 7 days, the 20th reads from the 1st, and the 3rd reads from the end of the month before.
    const since = Math.min(month.getTime(), now - days * DAY);
    const botId = idOf(params.botId);
    return usageReport(await ports.store.usage.list({ since, ...(botId && { botId }) }), now, days);
  },
};
