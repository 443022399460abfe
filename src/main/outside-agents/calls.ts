import { type AppToolDecl, appToolDecl } from '@lumivane/ai/library-tools';
import type { ExtMode } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import type { AppWindow } from '@lumivane/runtime';
import { CLI_CLIENT, type ExtContent } from '../../agent-socket/index.ts';
import type { AppToolOptions } from '../agent/index.ts';
import type { AskUser } from './cards.ts';
import type { Client, ClientStore } from './store.ts';

type Args = Record<string, unknown>;
type Card = Parameters<AppToolOptions['approve']>[0];

export interface CallPorts {
  store: ClientStore;
  ask: AskUser;
  execWindow(preferred?: AppWindow): Promise<AppWindow>;
  /** The folder of the open library; null before any window has opened one. */
  library(): string | null;
  /** Loads what runs tools and judges them by the user's rules. */
  executor(): Promise<{
    execAppTool(
      window: AppWindow,
      decl: AppToolDecl,
      args: Args,
      signal: AbortSignal,
      options: AppToolOptions,
    ): Promise<ExtContent[]>;
    needsAsk(mode: ExtMode, tool: string, args: Args, confirm?: boolean): boolean;
  }>;
}

/** A call of an outside coding shell that the agent hub drives. */
export interface HubCall {
  sid: string;
  name: string;
  args: Args;
  /** The turn's working folder. */
  root?: string;
  signal: AbortSignal;
  /** Throws when the call is refused. */
  approve(card: Card, mustAsk: boolean): Promise<void>;
}

const CALL_LIMIT = 10 * 60_000;
/** No shell's own automatic approval may skip these. */
const DESTRUCTIVE = ['app_delete_sources', 'app_delete_nodes'];
const HISTORY = ['app_undo', 'app_redo'];

export const revokedText = () =>
  mt('这个连接已在 Lumivane 的设置里撤销', 'This connection was revoked in Lumivane settings');

function checkSignal(signal: AbortSignal): void {
  if (signal.aborted) throw new Error(mt('已取消', 'Cancelled'));
}

function declOf(name: string): AppToolDecl {
  const decl = appToolDecl(name);
  if (!decl) throw new Error(mt(`没有这个工具：${name}`, `No such tool: ${name}`));
  return decl;
}

/** Library tools for outside agents. Calls of all of them run one at a time, so that their changes never interleave. */
export function createCalls({ store, ask, execWindow, library, executor }: CallPorts) {
  const serial = createQueue();

  /** By caller. Each window has its own history, and the user may have gone to another since. */
  const lastChangedIn = new Map<string, AppWindow>();

  const windowFor = (sid: string, { name }: AppToolDecl) =>
    execWindow(HISTORY.includes(name) ? lastChangedIn.get(sid) : undefined);

  /** Fails once the user has opened another library, which may well have a collection of the same name. */
  function libraryCheck(): () => void {
    const asked = library();
    return () => {
      if (asked === null || library() === asked) return;
      throw new Error(
        mt(
          '用户在这次调用等待时换了一个书库，所以没有执行。先查看现在的书库，再决定要不要重做。',
          'The user opened another library while this call waited, so it was not run. Look at the library that is open now before you repeat it.',
        ),
      );
    };
  }

  async function runForClient(
    client: Client,
    decl: AppToolDecl,
    args: Args,
    signal: AbortSignal,
    checkLibrary: () => void,
    tell: (text: string) => void,
  ) {
    // Minutes may pass in the queue, without a window and before a card.
    const check = () => {
      checkSignal(signal);
      if (!store.find(client.id)) throw new Error(revokedText());
      checkLibrary();
    };
    check();
    const sid = `ext::${client.id}`;
    const [window, { execAppTool, needsAsk }] = await Promise.all([windowFor(sid, decl), executor()]);
    check();
    const content = await execAppTool(window, decl, args, signal, {
      sid,
      root: () => undefined,
      external: true,
      remembers: client.name !== CLI_CLIENT,
      async approve({ title, detail }, input, forced) {
        check();
        if (!needsAsk(store.read().mode, decl.name, input, decl.confirm || forced)) return;
        tell(mt(`请到 Lumivane 里回答：${title}`, `Waiting for your answer in Lumivane: ${title}`));
        const outcome = await ask({ kind: 'confirm', client: client.name, title, detail }, signal);
        if (outcome === 'deny')
          throw new Error(mt('用户在 app 里拒绝了这个操作', 'The user declined this operation in the app'));
        if (outcome === 'timeout')
          throw new Error(
            mt(
              '用户 3 分钟内没有在 app 里确认这个操作',
              'The user did not confirm this operation in the app within 3 minutes',
            ),
          );
        check();
      },
    });
    if (decl.write) lastChangedIn.set(sid, window);
    return content;
  }

  return {
    /**
     * A socket client's call. `stop` is also fired here, when the call has run for too long; `tell` hears what it waits
     * for.
     */
    async runClientTool(
      client: Client,
      name: string,
      args: Args,
      stop: AbortController,
      tell: (text: string) => void,
    ): Promise<ExtContent[]> {
      const decl = declOf(name);
      const checkLibrary = libraryCheck();
      return serial(() => {
        const timer = setTimeout(() => stop.abort(), CALL_LIMIT);
        return runForClient(client, decl, args, stop.signal, checkLibrary, tell).finally(() => clearTimeout(timer));
      });
    },

    /** The hub's token and the shell's cards stand in for pairing here. */
    async runExtTool({ sid, name, args, root, signal, approve }: HubCall): Promise<ExtContent[]> {
      const decl = declOf(name);
      const always = decl.confirm || DESTRUCTIVE.includes(name);
      const checkLibrary = libraryCheck();
      return serial(async () => {
        checkSignal(signal);
        const caller = `ext::kvr-${sid}`;
        const [window, { execAppTool, needsAsk }] = await Promise.all([windowFor(caller, decl), executor()]);
        checkSignal(signal);
        checkLibrary();
        const content = await execAppTool(window, decl, args, signal, {
          sid: caller,
          root: () => root,
          external: true,
          async approve(card, input, forced) {
            await approve(card, needsAsk('auto', name, input, always || forced));
            checkLibrary();
          },
        });
        if (decl.write) lastChangedIn.set(caller, window);
        return content;
      });
    },
  };
}
