import type { Features, Ipc, MadeMembers } from '@lumivane/core/capabilities';
import type { Events } from '@lumivane/core/channels';
import { makeBotLinks } from './bot-links.ts';
import { botFrames, botInput, botNotices, botRpc, botSecret } from './bots.ts';
import { onCliTurn } from './cli-turns.ts';
import { livePicture } from './live-picture.ts';
import { subscribe } from './subscribe.ts';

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

/** An answer would wake the page in the very moment in which whoever called goes on. */
const toolResult =
  (ipc: Ipc): MadeMembers['agent.toolResult'] =>
  async (...result) => {
    if (ipc.send) ipc.send('agent:tool-result', ...result);
    else await ipc.invoke('agent:tool-result', ...result);
  };

/** What windows tell each other about open conversations. */
const onMirror =
  (ipc: Ipc): MadeMembers['agent.sync.on'] =>
  ({ changed, aside, state, request, approvalDone, windows, op, queue }) =>
    subscribe(ipc, {
      'chat:changed': changed,
      'chat:aside': aside,
      'chat:state': (chat: string, value: Events['chat:state'][1], revision: unknown) =>
        typeof revision === 'number' ? state?.(chat, value, revision) : state?.(chat, value),
      'chat:request': request,
      'agent:approval-done': approvalDone,
      'chat:windows': windows,
      'chat:op': op,
      'chat:queue': queue,
    });

/** Makes each computed member; called only for those that the page gets, since some start listening at once. */
export const makers = (ipc: Ipc, features: Features): { [N in keyof MadeMembers]: () => MadeMembers[N] } => ({
  'extAgents.onCliTurn': () => onCliTurn(ipc),
  'music.libPathFor': () => libPathFor(features),
  'guests.pathFor': () => libPathFor(features),
  'agent.fileUrl': () => fileUrl,
  'agent.toolResult': () => toolResult(ipc),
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
