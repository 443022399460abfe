import { ChatMap } from '../chat-memory/index.ts';
import { type QueueChange, type Waiting, withQueueChange } from './queues.ts';

/**
 * Where a message is that a page has sent: `said` or `waiting` once the disk has it so, `heard` until then, and `own` or
 * `taken` where it went back into a message box, of the device that asks or of another one. One that is `leaving` waits
 * for nothing but that.
 */
export type MessagePlace = 'said' | 'waiting' | 'heard' | 'own' | 'taken' | 'leaving' | 'unknown';

/** What is to be known of a conversation to tell that. */
export interface TalkAtRest {
  fields: Record<string, unknown>;
  messages: readonly { cp?: unknown }[];
  /** The ids of all messages that its file has, as said or as waiting. */
  stored: ReadonlySet<unknown>;
  /** The change since which it is here, or as something else has written it. */
  since: number;
}

/** The windows of this computer share their message boxes. */
export const THIS_COMPUTER = 'here';

export interface WaitingPorts<Asker> {
  /** Has every page show what waits, or the pages of one device hear that a message of theirs was taken back. */
  tell(key: string, taken?: { from: string }): void;
  /** Shows a conversation as it is at this moment. */
  read<T>(asker: Asker, key: string, use: (talk: TalkAtRest) => T): Promise<T>;
  /** Has the conversation's file say what waits now. */
  save(asker: Asker, key: string): void;
  deviceOf(asker: Asker): string;
  isRunning(key: string): boolean;
  /** Whether the model has had a message. */
  isHeard(key: string, id: string): boolean;
  /** Whether the agent has given it back. */
  isWithdrawn(key: string, id: string): boolean;
  isPaired(device: string): boolean;
  /** Which device has taken back each message that nobody has said. */
  boxes: Map<string, string>;
  /** Has the disk remember that. */
  keepBoxes(): Promise<void>;
}

interface Queue {
  items: Waiting[];
  /** What has left it, and the page that took it off. */
  left: Map<string, unknown>;
  since?: number;
}

const isOnHub = ({ fields }: TalkAtRest): boolean => fields.engine === 'harness';
const asUnsaid = (item: Waiting): Waiting => ({ ...item, unsaid: true });
/** It waits until a turn takes it, however many end before. Whoever sends other automatic messages sends them again. */
export const isReport = ({ auto, writer }: Pick<Waiting, 'auto' | 'writer'>): boolean => auto === true && !writer;
export const reportItem = ({ id, title, text }: { id: string; title: string; text: string }): Waiting => {
  return { id, text: title, send: text, mode: 'steer', auto: true };
};
const isSaid = ({ messages }: TalkAtRest, id: string): boolean => messages.some(({ cp }) => cp === id);

/**
 * The one list of what waits in each conversation. Pages say what they add, change and take off, and show what it tells.
 * What has left it comes back only through the page that took it off. What no turn will say goes back to its writer.
 */
export function createWaitingLists<Asker>(ports: WaitingPorts<Asker>) {
  const { tell, read, save, deviceOf, isRunning, isHeard, isWithdrawn, isPaired, boxes, keepBoxes } = ports;
  const queues = new ChatMap<Queue>();
  const list = (key: string): Waiting[] | null => queues.get(key)?.items ?? null;
  const itemOf = (key: string, id: string) => list(key)?.find((item) => item.id === id);
  const boxOf = ({ writer }: Pick<Waiting, 'writer'>): string => (writer && isPaired(writer) ? writer : THIS_COMPUTER);

  /** What a turn has heard stands in the conversation at its end, or else nobody has it. */
  const isBeingSaid = (key: string, id: string): boolean => isRunning(key) && isHeard(key, id);

  /** Takes over what the file has waiting. But for an outside shell, whose queue pauses, a crash has left it there. */
  function fill(key: string, talk: TalkAtRest): void {
    const { items = [], left = new Map(), since } = queues.get(key) ?? {};
    // Something else may have written the file since.
    const known = since === talk.since || isRunning(key) ? items : [];
    const { queued } = talk.fields;
    const stored = (Array.isArray(queued) ? (queued as Waiting[]) : []).filter((item) => {
      const { id, auto } = item;
      const isElsewhere = left.has(id) || boxes.has(id) || isSaid(talk, id) || known.some((each) => each.id === id);
      return !isElsewhere && (isOnHub(talk) || !auto || isReport(item));
    });
    const added = isOnHub(talk) ? stored : stored.map((item) => (isReport(item) ? item : asUnsaid(item)));
    queues.set(key, { items: [...known, ...added], left, since: talk.since });
    tell(key);
  }

  const withList = <T>(asker: Asker, key: string, use: (queue: Queue, talk: TalkAtRest) => T): Promise<T> =>
    read(asker, key, (talk) => {
      if (!queues.has(key)) fill(key, talk);
      return use(queues.get(key)!, talk);
    });

  function placeOf(key: string, id: string, talk: TalkAtRest, device: string): MessagePlace {
    const isStored = talk.stored.has(id);
    if (isSaid(talk, id)) return isStored ? 'said' : 'heard';
    const box = boxes.get(id);
    if (box !== undefined) return box === device ? 'own' : 'taken';
    if (itemOf(key, id)) return isWithdrawn(key, id) ? 'leaving' : isStored ? 'waiting' : 'heard';
    return isBeingSaid(key, id) ? 'heard' : 'unknown';
  }

  /** A turn is over, and with it all that it has not said. What it has heard may be on its way into the conversation. */
  function giveUp(asker: Asker, key: string, isHearing = true): void {
    const isOver = ({ id, auto, unsaid }: Waiting) => !auto && !unsaid && !(isHearing && isHeard(key, id));
    const queue = queues.get(key);
    if (!queue?.items.some(isOver)) return;
    queue.items = queue.items.map((item) => (isOver(item) ? asUnsaid(item) : item));
    tell(key);
    save(asker, key);
  }

  return {
    /** Null while nobody has asked for it: then the conversation's file alone has it. */
    list,
    giveUp,

    /** As the pages of a device show it. */
    shownTo: (device: string, key: string): Waiting[] =>
      (list(key) ?? []).flatMap(({ writer, ...item }) => {
        const isOthers = boxOf({ writer }) !== device;
        return isOthers && item.unsaid ? [] : { ...item, ...(isOthers && { isOthers }) };
      }),

    /** For a page that reads the conversation, and may have seen some in its file, or whose turn has ended. */
    async look(asker: Asker, key: string, isInFile = false): Promise<void> {
      if (!isInFile && (isRunning(key) || !list(key)?.length)) return;
      await withList(asker, key, (_, talk) => {
        if (isInFile) fill(key, talk);
        if (!isOnHub(talk) && !isRunning(key)) giveUp(asker, key, false);
      });
    },

    /** Gives the ids of those that it takes off and nobody has before, also of what never stood there. */
    async change(asker: Asker, key: string, change: QueueChange, page: unknown): Promise<string[]> {
      const device = deviceOf(asker);
      const taken = await withList(asker, key, (queue) => {
        const { left } = queue;
        const first = change.left.filter((id) => !left.has(id) && !boxes.has(id));
        for (const id of first) left.set(id, page);
        for (const { id } of change.put) if (left.get(id) === page) left.delete(id);
        const put = change.put.map(({ isOthers: _, writer: _writer, unsaid: _unsaid, ...item }): Waiting => {
          const known = itemOf(key, item.id);
          const { writer, unsaid } = known ?? { writer: device };
          // How a message gets into the turn anybody may change, but its words go back to their writer as theirs.
          const words = known && (writer ?? THIS_COMPUTER) !== device ? known : item;
          const { id, mode, promoting } = item;
          return {
            ...{ ...words, id, mode, promoting },
            ...(writer && writer !== THIS_COMPUTER && { writer }),
            ...(unsaid && { unsaid }),
          };
        });
        queue.items = withQueueChange(queue.items, { put, left: [...left.keys()] });
        return first;
      });
      tell(key);
      save(asker, key);
      return taken;
    },

    /** For what no page has said: a report, or a message that was taken out of the conversation as `unsaid`. */
    async add(asker: Asker, key: string, item: Waiting): Promise<void> {
      await withList(asker, key, (queue) => {
        queue.items = [...queue.items, item];
      });
      tell(key);
      save(asker, key);
    },

    /** Takes messages for the asker's message box, and gives those that nobody has said or taken back before. */
    async takeBack(asker: Asker, key: string, ids: readonly string[]): Promise<string[]> {
      const device = deviceOf(asker);
      const taken = await withList(asker, key, (queue, talk) => {
        const free = ids.filter((id) => {
          const item = itemOf(key, id);
          const isForOthers = item?.unsaid && boxOf(item) !== device;
          return !isForOthers && !boxes.has(id) && !isSaid(talk, id) && !isBeingSaid(key, id);
        });
        const writers = queue.items.flatMap((item) => (free.includes(item.id) ? boxOf(item) : []));
        for (const from of new Set(writers)) if (from !== device) tell(key, { from });
        for (const id of free) boxes.set(id, device);
        for (const id of free) queue.left.set(id, undefined);
        queue.items = queue.items.filter(({ id }) => !free.includes(id));
        return free;
      });
      if (taken.length === 0) return taken;
      tell(key);
      // A crash must not give it to somebody else too.
      await keepBoxes();
      save(asker, key);
      return taken;
    },

    async whereIs(asker: Asker, key: string, ids: readonly string[]): Promise<MessagePlace[]> {
      const device = deviceOf(asker);
      return withList(asker, key, (_, talk) => ids.map((id) => placeOf(key, id, talk, device)));
    },

    /** Whether it waits no longer: whoever still hands it over comes too late. */
    hasLeft: (key: string, id: string): boolean =>
      queues.get(key)?.left.has(id) === true || itemOf(key, id)?.unsaid === true,

    /** These messages stand in the conversation now, and others the asker has taken away. */
    noteSaid(asker: Asker, key: string, said: readonly string[], gone: readonly string[]): void {
      const queue = queues.get(key);
      const left = queue?.items.flatMap(({ id }) => (said.includes(id) ? id : [])) ?? [];
      for (const id of left) queue!.left.set(id, undefined);
      if (left.length > 0) {
        queue!.items = queue!.items.filter(({ id }) => !left.includes(id));
        tell(key);
      }
      const isBack = said.filter((id) => boxes.delete(id)).length > 0;
      for (const id of gone) boxes.set(id, deviceOf(asker));
      if (isBack || gone.length > 0) void keepBoxes();
    },
    forget: (key: string): void => void queues.delete(key),
  };
}
