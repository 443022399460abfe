import type { SessionConfig } from '@lumivane/core/channels';
import type { SaidChange } from '@lumivane/core/conversations';
import { type DevicePerm, permAllows } from '@lumivane/core/device-rights';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';

// What a right to a channel can't say: some arguments would widen what this computer's agents may do unasked.

/** A conversation's fields by which its agent may do more; only a device that may approve sets them. */
const POWERS = ['perm', 'auto', 'botOwner', 'botTools', 'botEditOnly', 'botReadOnly', 'botPrevPerm'] as const;
/** Texts that the agent gets with a later message of the user's, who doesn't see them. */
const UNSEEN_WORDS = ['held', 'reviewReport'] as const;
const FOR_APPROVERS: readonly string[] = [...POWERS, ...UNSEEN_WORDS];

/** Where a hub chat runs and as what. Phones change that by requests of their own, which are checked. */
const OF_THE_HUB = ['engine', 'harness', 'project', 'perm', 'workingCopy', 'forkBase'];

const CHATS = '.vibe/.ai/chats';
const PROJECTS = '.vibe/projects.json';
/** Bots change by requests of their own, and some of those need more rights. Agents take the others for the user's words. */
const FOR_AGENTS = ['.bots', 'skills', 'agents', 'workflows'];
/** In a project that lies in the library: skills, commands, hooks and settings that agents and their programs follow. */
const OF_PROJECTS = /(^|\/)\.(agents|claude|codex|cursor|gemini|git|github|lumivane|opencode|vscode)(\/|$)/;
/** Where a collection keeps its conversations, each with all that its agent remembers. */
const ANY_CHATS = /(^|\/)\.ai(\/chats(\/|$)|$)/;
/** No settings of a person's are longer. */
const LONGEST_SETTINGS = 200_000;

/** Which of a request's arguments is the path that it writes to. */
const TARGET: Record<string, number> = {
  'fs:writeText': 0,
  'fs:replaceText': 0,
  'fs:spliceText': 0,
  'fs:writeBinary': 0,
  'fs:rename': 1,
};

/** Which arguments are places in the library that a request changes. */
const CHANGED: Record<string, number[]> = {
  ...Object.fromEntries(Object.entries(TARGET).map(([channel, at]) => [channel, [at]])),
  'fs:rename': [0, 1],
  'fs:remove': [0],
  'fs:mkdir': [0],
};

/** These name a conversation, whose file they change. */
const OF_A_CHAT = ['chat:change', 'chat:save', 'chat:changeQueue', 'chat:takeBack', 'chat:publish'];

export interface RestraintPorts {
  /** A path below the library as the disk has it, with slashes and in lower case. */
  plainPath(path: string): string;
  /** What this computer has set for a conversation. */
  settingsOf(sid: string): Partial<SessionConfig> | undefined;
  /** How the file of a stored chat begins. */
  storedFields(path: string): Promise<Record<string, unknown>>;
  /** The folders that are projects already. */
  projects(): Promise<string[]>;
  isProject(folder: string): boolean;
  /** Where the conversation's file lies in the library. */
  chatFileOf(sid: string): string;
  /** The agent will hear these messages from a window of this computer, and perhaps more that the device has said. */
  noteWords(sid: string, messages: string[]): void;
  /** Whether the phone may make a folder a project. */
  mayList(device: string, folder: string): boolean;
}

const without = (record: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !FOR_APPROVERS.includes(name)));

const keptOf = (record: object = {}): Record<string, unknown> =>
  Object.fromEntries(Object.entries(record).filter(([name]) => FOR_APPROVERS.includes(name)));

const queuedIn = ({ queued }: Record<string, unknown>): string[] =>
  Array.isArray(queued) ? queued.flatMap((item) => (isRecord(item) ? String(item.id) : [])) : [];

const isOnHub = ({ engine }: Record<string, unknown>): boolean => engine === 'harness';

const isAt = (path: string, place: string): boolean => path === place || path.startsWith(`${place}/`);
/** Replacing a folder replaces what lies in it. */
const touches = (path: string, place: string): boolean => isAt(path, place) || isAt(place, path);

/** Cuts a phone's request down to what its device may do; throws where nothing of it may pass. */
export function createRestraints(ports: RestraintPorts) {
  /** A conversation's folder can be read whole, and by its agent without a question. */
  function checkFolder(folder: unknown): void {
    if (folder && !ports.isProject(String(folder)))
      throw new Error(tx('这台设备只能用已有的项目；新的文件夹要在电脑上选，或由「能审批」的设备选'));
  }

  async function checkProjects(device: string, text: unknown, mayApprove: boolean): Promise<void> {
    const entries: unknown = typeof text === 'string' ? JSON.parse(text) : null;
    if (!Array.isArray(entries)) throw new Error(tx('项目列表没能保存，请再试一次'));
    const known = await ports.projects();
    for (const entry of entries) {
      const folder = isRecord(entry) ? String(entry.path ?? '') : '';
      if (known.includes(folder)) continue;
      if (!mayApprove) checkFolder(folder);
      else if (folder && !ports.mayList(device, folder))
        throw new Error(tx('要在电脑上打开过、或从这里选过的文件夹才能设为项目'));
    }
  }

  async function checkTarget(channel: string, args: unknown[], device: string, mayApprove: boolean): Promise<void> {
    const path = ports.plainPath(String(args[TARGET[channel] ?? 0]));
    const projects = ports.plainPath(PROJECTS);
    const chats = ports.plainPath(CHATS);
    if (path === projects && channel === 'fs:writeText') return checkProjects(device, args[1], mayApprove);
    if (!mayApprove && ANY_CHATS.test(path)) throw new Error(tx('这个文件只能在电脑上改'));
    if (mayApprove && path.startsWith(`${chats}/`) && (await isOwnChat(channel, args, path))) return;
    // Whatever stands in the list of projects can be read from a phone.
    if (touches(path, projects) || touches(path, chats)) throw new Error(tx('这个文件只能在电脑上改'));
  }

  function checkPlaces(channel: string, args: unknown[], mayApprove: boolean): void {
    const closed = (mayApprove ? [] : FOR_AGENTS).map(ports.plainPath);
    const changed = (CHANGED[channel] ?? [0]).map((at) => ports.plainPath(String(args[at])));
    const goes = channel === 'fs:remove' || channel === 'fs:rename' ? changed[0] : undefined;
    const takesAllChats = goes !== undefined && isAt(ports.plainPath(CHATS), goes);
    const isClosed = (path: string) =>
      closed.some((place) => touches(path, place)) || (!mayApprove && OF_PROJECTS.test(path));
    if (takesAllChats || changed.some(isClosed)) throw new Error(tx('这个文件只能在电脑上改'));
  }

  /** Whether a write leaves the chats on outside shells alone, where the file says which session goes on and how freely. */
  async function isOwnChat(channel: string, args: unknown[], path: string): Promise<boolean> {
    // A damaged file is set aside under another name.
    if (channel === 'fs:rename') return !path.endsWith('.json');
    if (channel !== 'fs:writeText') return false;
    const chat = parseJson(String(args[1]));
    return isRecord(chat) && !isOnHub(chat) && !isOnHub(await ports.storedFields(String(args[0])));
  }

  /** The fields that a phone may not change in a conversation, in whichever of the records it says them. */
  async function closedFields(key: string, said: Record<string, unknown>[], mayApprove: boolean): Promise<string[]> {
    const before = await ports.storedFields(ports.chatFileOf(key));
    const isHub = [...said, before, { ...ports.settingsOf(key) }].some(isOnHub);
    const isForeign = said.some(({ project }) => project && !ports.isProject(String(project)));
    return [
      ...(isHub ? OF_THE_HUB : ['harness']),
      ...(mayApprove ? [] : FOR_APPROVERS),
      ...(!mayApprove && isForeign ? ['project'] : []),
    ];
  }

  /** What a phone changes in a conversation, without what it may not decide. */
  async function restrainChange(key: string, said: SaidChange, mayApprove: boolean): Promise<SaidChange> {
    // On their way from a phone, missing ones have become null.
    const [fields, shown] = [said.fields ?? {}, said.shown ?? {}];
    const closed = await closedFields(key, [fields, shown], mayApprove);
    const open = (record: Record<string, unknown>) =>
      Object.fromEntries(Object.entries(record).filter(([name]) => !closed.includes(name)));
    if (!mayApprove) ports.noteWords(key, []);
    return { ...said, fields: open(fields), shown: open(shown) };
  }

  /** The same for what a page of an earlier version says. */
  async function restrainState(key: string, state: Record<string, unknown>, mayApprove: boolean) {
    const keeps = await closedFields(key, [state], mayApprove);
    if (mayApprove) return { ...state, keeps };
    ports.noteWords(key, queuedIn(state));
    return { ...without(state), keeps };
  }

  return async (channel: string, args: unknown[], perm: DevicePerm, device: string): Promise<unknown[]> => {
    const mayApprove = permAllows(perm, 'approve');
    // A probe starts the servers' programs.
    if (channel === 'mcp:list' && !permAllows(perm, 'operate')) return [];
    // It would send the stored password to any address.
    if (channel === 'sync:test') return [];
    if (channel === 'agent:saveUpload' && !ports.isProject(String(args[0])))
      throw new Error(tx('这个文件只能在电脑上改'));
    if (Object.hasOwn(CHANGED, channel)) checkPlaces(channel, args, mayApprove);
    if (OF_A_CHAT.includes(channel)) checkPlaces(channel, [ports.chatFileOf(String(args[0]))], mayApprove);
    if (Object.hasOwn(TARGET, channel)) await checkTarget(channel, args, device, mayApprove);
    const [first, second] = args;
    if (channel === 'chat:publish' && isRecord(second))
      return [first, await restrainState(String(first), second, mayApprove)];
    if (channel === 'chat:changeQueue' && !mayApprove && isRecord(second))
      ports.noteWords(String(first), queuedIn({ queued: second.put }));
    if (channel === 'chat:change')
      return [first, await restrainChange(String(first), second as SaidChange, mayApprove)];
    if (channel === 'ai:setSettings' || channel === 'agent:setBareConfig') {
      if (JSON.stringify(first).length > LONGEST_SETTINGS) throw new Error(tx('请求格式不对'));
    }
    if (mayApprove) return args;
    if (channel === 'agent:dirsExist' && Array.isArray(first)) return [first.filter(ports.isProject)];
    if (channel === 'agent:configure' && isRecord(second)) {
      const set = ports.settingsOf(String(first));
      if (second.root !== set?.root) checkFolder(second.root);
      return [first, { ...without(second), ...keptOf(set) }];
    }
    return args;
  };
}
