import type { Features, Ipc, MadeMembers, MessageEvent } from '@lumivane/core/capabilities';
import type { Events } from '@lumivane/core/channels';
import { makeBotLinks } from './bot-links.ts';
import { botFrames, botInput, botNotices, botRpc, botSecret } from './bots.ts';
import { onCliTurn } from './cli-turns.ts';
import { livePicture } from './live-picture.ts';

/** Address of a project file, from its absolute path on any system. */
export function fileUrl(path: string): string {
  const segments = path.replaceAll('\\', '/').split('/').filter(Boolean);
  return `kq-proj://f/${segments.map(encodeURIComponent).join('/')}`;
}

const libPathFor =
  ({ pathFor }: Features): MadeMembers['music.libPathFor'] =>
  (file) => {
    try {
      return pathFor?.(file) || null;
    } catch {
      return null;
    }
  };

const mirrorEvents = {
  request: 'chat:request',
  approvalDone: 'agent:approval-done',
  windows: 'chat:windows',
  op: 'chat:op',
} as const;

/** What windows tell each other about open conversations. */
const onMirror =
  (ipc: Ipc): MadeMembers['agent.sync.on'] =>
  (handlers) => {
    const listeners = Object.entries(mirrorEvents).map(([name, channel]) => {
      const handler = handlers[name as keyof typeof mirrorEvents] as ((...args: unknown[]) => void) | undefined;
      return { channel: channel as string, listener: (_event: MessageEvent, ...args: unknown[]) => handler?.(...args) };
    });
    const { state } = handlers;
    listeners.push({
      channel: 'chat:state',
      listener: (_event, ...args) => {
        const [chat, value, revision] = args as Events['chat:state'];
        if (typeof revision === 'number') state?.(chat, value, revision);
        else state?.(chat, value);
      },
    });
    for (const { channel, listener } of listeners) ipc.on(channel, listener);
    return () => {
      for (const { channel, listener } of listeners) ipc.off(channel, listener);
    };
  };

/** Makes each computed member; called only for those that the page gets, since some start listening at once. */
export const makers = (ipc: Ipc, features: Features): { [N in keyof MadeMembers]: () => MadeMembers[N] } => ({
  'extAgents.onCliTurn': () => onCliTurn(ipc),
  'music.libPathFor': () => libPathFor(features),
  'agent.fileUrl': () => fileUrl,
  'agent.sync.on': () => onMirror(ipc),
  'bots.rpc': () => botRpc(ipc),
  'bots.secret': () => botSecret(ipc),
  'bots.input': () => botInput(ipc),
  'bots.onOpen': () => botNotices(ipc),
  'bots.onFrame': () => botFrames(ipc),
  botLinks: () => makeBotLinks(ipc),
  'desktop.moveBack':
    () =>
    (windowId = null) =>
      ipc.invoke('desktop:move-back', windowId),
  'desktop.onFrame': () => livePicture(ipc),
});
