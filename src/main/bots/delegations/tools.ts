/*
 * Builds the two tools with which a bot hands coding work to delegated sessions and then follows
 * them. The first runs start, which checks the folder and the model before sessions.startBotZarize
 * receives the prompt, the owner and the scope. The second runs control, which sends an action
 * down one of four ways: start to adopt a session, goOn for a further turn, look to inspect, and
 * sessions.controlBotZarize for the rest. The store files records by library, bot and chat, so
 * recordOf finds only what belongs to the chat of the current run. Separately, judge rates a call
 * from its raw arguments and the stored record.
 */
import { homedir } from 'node:os';
import { isAbsolute, resolve } from 'node:path';
import type { ToolsetContext, VaultRef } from '@lumivane/ai/bots/ports';
import { type BotTool, botTool } from '@lumivane/ai/bots/tools';
import { choice, number, parameters, text } from '@lumivane/ai/tool-schema';
import type { BotTools } from '@lumivane/core/bots';
import type { BotToolScope, DelegatedAction, ModelRef } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { realOf } from '../../workspace/index.ts';
import type { Delegations, Report } from './sessions.ts';
import type { Delegation, DelegationOwner, DelegationStore } from './store.ts';

type Rights = 'read' | 'edit' | 'full';

interface StartArgs {
  project: string;
  task: string;
  rights: Rights;
  engine?: string;
  shell?: string;
  /** The provider's id, a slash and the model's. */
  model?: string;
}

/**
 * The groups decide both the route in control and the rating in judge, so an action moved from one
 * to another changes both. They stay const tuples because isOneOf narrows a string to their
 * literal names.
 */
const CONTINUES = ['resume', 'fork', 'side', 'transfer'] as const;
const STEERS = ['steer', 'queue'] as const;
const LOOKS = ['read', 'find', 'projects', 'capabilities'] as const;
const ACTIONS = [
  ...['status', 'list', 'history', 'stop', 'stop_background', 'withdraw', 'adopt'],
  ...CONTINUES,
  ...STEERS,
  ...LOOKS,
];
const TARGETS = ['claude', 'codex', 'antigravity', 'cursor', 'deepseek', 'zazeduz'];

interface ControlArgs {
  action: string;
  session?: string;
  message?: string;
  project?: string;
  rights?: Rights;
  target?: string;
  up_to?: number;
}

const isOneOf = <Name extends string>(names: readonly Name[], name: string): name is Name =>
  names.includes(name as Name);

/** A bot's own settings are the most that it can hand on. Changing the library is not coding work. */
const scopeOf = ({ mcp, web, screen, desktop, phone, widget }: BotTools, servers: string[]): BotToolScope => ({
  web: web !== false,
  screen: screen !== false,
  desktop: desktop !== false,
  phone: phone !== false,
  widget: widget !== false,
  mcp: mcp ?? servers,
  app: 'read',
});

/**
 * Turns the three levels into the two flags that a record keeps: 'read' gives readOnly, 'edit'
 * gives noCommit, and 'full' gives an empty object. A missing value also gives an empty object,
 * the same as 'full', so a caller with optional rights has to set its default first, as control
 * does.
 */
const rightsOf = (rights: Rights | undefined) => ({
  ...(rights === 'read' && { readOnly: true }),
  ...(rights === 'edit' && { noCommit: true }),
});

export interface DelegationToolPorts {
  sessions: Delegations;
  store: DelegationStore;
  /** The MCP servers of a bot whose settings name none. */
  servers(): string[];
  /** Whether bots may be given this folder at all. */
  mayUse(folder: string): boolean;
  /** The models that the user has set up. */
  models(): Promise<ModelRef[]>;
  /** The owner has approved work in it. */
  remember(folder: string): void;
}

/** The tools by which a run's bot hands over coding work, and follows it. */
export function delegationTools(
  { sessions, store, servers, mayUse, models, remember }: DelegationToolPorts,
  { root: library }: VaultRef,
  { run: currentRun, config }: ToolsetContext,
  report: Report,
): BotTool[] {
  // Asks currentRun on every call instead of keeping the answer. The callId matters only to calls
  // that start a turn: receiptOf derives a repeatable receipt from run and call, and falls back to
  // a random one without them. Looking up a record needs just the bot and the chat.
  const ownerOf = (callId?: string): DelegationOwner => {
    const { id, botId, chatId } = currentRun();
    return { id, botId, chatId, ...(callId && { callId }) };
  };
  // Throws for an unknown session as well as for a malformed one. The empty default fails the
  // store's pattern of eight characters, so a call without a session ends in an error and not in
  // some other record.
  const recordOf = (session = ''): Delegation => store.read(library, ownerOf(), session);
  // For judge, which has to give a rating even when the session is missing or wrong. Every error
  // becomes undefined here, also one from reading the disk.
  const knownRecord = (session?: string): Delegation | undefined => {
    try {
      return recordOf(session);
    } catch {
      return undefined;
    }
  };

  /** The owner approves what stands on the card, so no link may lead from there to anywhere else. */
  function projectOf(given: unknown): string {
    // Only a tilde that stands alone or before a slash is replaced: '~/work' becomes the home
    // folder plus '/work', while '~bob/work' stays as it is and then fails as a relative path.
    // Passing homedir as a function also keeps a '$' in its result from being read as a
    // replacement pattern.
    const path = String(given ?? '').replace(/^~(?=$|[\\/])/, homedir);
    // Normalises before the comparison below, so that '/a/b/../c/' counts as '/a/c' and isn't
    // mistaken for a link. A relative path becomes empty and is refused, because it would depend
    // on the app's working directory.
    const project = isAbsolute(path) ? resolve(path) : '';
    if (!project) throw new Error(mt('project 要写绝对路径', 'project must be an absolute path'));
    const real = realOf(project);
    if (real !== project)
      throw new Error(
        mt(`这个路径经过链接，请写真正的路径：${real}`, `This path leads through a link; give the real one: ${real}`),
      );
    // Comes after the link check, so the folder that is judged is the one that the work will
    // really touch.
    if (!mayUse(project))
      throw new Error(mt(`这个文件夹不能交给 Bot：${project}`, `Bots cannot be given this folder: ${project}`));
    return project;
  }

  // Gives undefined when no model was named, and start then leaves the key out. A name must match
  // 'provider/model' exactly, including case. The error lists the names that exist, so that the
  // bot can correct itself in its next call.
  async function modelOf({ model: name, engine, shell }: StartArgs): Promise<ModelRef | undefined> {
    if (!name) return undefined;
    if (engine === 'corvash' || shell)
      throw new Error(
        mt('外部外壳用它自己的模型，不要写 model', 'Outside shells use models of their own; leave model out'),
      );
    const known = await models();
    const nameOf = ({ provider, model }: ModelRef) => `${provider}/${model}`;
    const found = known.find((one) => nameOf(one) === name);
    if (found) return found;
    const names = known.map(nameOf).join(', ');
    throw new Error(mt(`没有这个模型：${name}。能用的有：${names}`, `No such model: ${name}. There are: ${names}`));
  }

  // Serves both a fresh start and an adoption; a given session is what turns the action into
  // 'adopt'.
  const start = async (args: StartArgs, callId: string, signal: AbortSignal | undefined, session?: string) => {
    const project = projectOf(args.project);
    const model = await modelOf(args);
    // Must follow both checks: a refused folder or an unknown model throws earlier, and the folder
    // isn't remembered.
    remember(project);
    return sessions.startBotZarize({
      ...{ library, project, report, signal, engine: args.engine, shell: args.shell },
      owner: ownerOf(callId),
      prompt: args.task,
      operation: {
        action: session ? 'adopt' : 'start',
        ...(session && { session }),
        ...rightsOf(args.rights),
        ...(model && { model }),
        scope: scopeOf(config.tools, servers()),
      },
    });
  };

  const handedOver = (session: string) =>
    mt(
      `交给 Zarize 了，会话编号 ${session}。它在自己干活，做完会告诉你；现在不用等，也不要反复查看。`,
      `Handed to Zarize as session ${session}. It works by itself and you will be told when it is done; do not wait for it or keep looking.`,
    );

  // Starts another turn on a session that this chat owns. Project and limits come from the stored
  // record, so args.project is ignored and args.rights can only tighten: asking for 'full' on a
  // read-only session leaves it read-only, and 'read' on a full one makes this turn read-only. A
  // noCommit session keeps that flag.
  function goOn(args: ControlArgs, action: DelegatedAction, callId: string, signal?: AbortSignal): Promise<string> {
    const { project, readOnly, noCommit, id } = recordOf(args.session);
    // A missing target becomes an empty string, which is no member of the list, so a transfer
    // without one fails before anything starts.
    if (action === 'transfer' && !isOneOf(TARGETS, args.target ?? '')) throw new Error('Invalid transfer target');
    return sessions.startBotZarize({
      ...{ library, project, report, signal },
      owner: ownerOf(callId),
      prompt: args.message ?? '',
      operation: {
        ...{ action, session: id, scope: scopeOf(config.tools, servers()) },
        ...((readOnly || args.rights === 'read') && { readOnly: true }),
        ...(noCommit && { noCommit }),
        ...(args.target !== undefined && { target: args.target }),
        ...(args.up_to !== undefined && { upTo: args.up_to }),
      },
    });
  }

  // Reading and stopping background commands need a session of this chat. The other actions take
  // no record, so for them args.session has no effect.
  function look(args: ControlArgs, action: DelegatedAction, signal?: AbortSignal): Promise<string> {
    const isOwn = action === 'read' || action === 'stop_background';
    const record = isOwn ? recordOf(args.session) : undefined;
    if (record?.human && action === 'stop_background') throw new Error('The user took over this session');
    // A record's project was settled when its session was saved and isn't checked again. A project
    // from the arguments goes through projectOf, and without either the library folder itself is
    // used.
    const project = record?.project ?? (args.project ? projectOf(args.project) : library);
    return sessions.inspectBotZarize({
      ...{ library, project, action, query: args.message, signal, upTo: args.up_to },
      ...(record && { session: record.id }),
    });
  }

  // What starts a turn answers with the handedOver text as soon as the session's id is known; the
  // result itself comes later through report. Looking and controlling answer with their own text.
  async function control(args: ControlArgs, callId: string, signal?: AbortSignal): Promise<string> {
    const { action, session = '', message = '' } = args;
    if (action === 'adopt') {
      if (!args.project || !session) throw new Error('Project, session and original conversation required');
      // judge has the same default of 'read'. The two must agree, or the rights that were rated
      // would differ from those that the session gets.
      const { project, rights = 'read' } = args;
      return handedOver(await start({ project, rights, task: message }, callId, signal, session));
    }
    if (isOneOf(CONTINUES, action)) return handedOver(await goOn(args, action, callId, signal));
    // stop_background goes this way although it changes something, because look checks that the
    // chat owns the session and that the user hasn't taken it over.
    if (action === 'stop_background' || isOneOf(LOOKS, action)) return look(args, action, signal);
    // What remains is status, list, history, stop, withdraw, steer and queue. The session may be
    // empty here, so this call receives it unchecked.
    return sessions.controlBotZarize(library, ownerOf(), session, action, message);
  }

  const path = () => text(mt('项目文件夹的绝对路径，不经过链接', 'Absolute path of the project folder, without links'));
  const rights = () =>
    choice(
      ['read', 'edit', 'full'],
      mt(
        'read 只看；edit 能改文件，不能运行命令；full 都能。只要完成任务需要的那一档',
        'read only looks; edit changes files but runs no commands; full does both. Ask for no more than the task needs',
      ),
    );

  return [
    botTool<StartArgs & Record<string, unknown>>(
      {
        name: 'zarize_start',
        label: tx('把任务交给 Zarize'),
        description: mt(
          '把一个项目文件夹里的编程工作交给 Zarize，这台电脑上的编程助手。主人会先看到项目和权限。它在自己的会话里干活，做完会叫你。任务要写完整，它看不到这段对话。',
          "Hands coding work in a project folder to Zarize, the coding agent on this computer. Your owner sees the project and the rights first. It works in a session of its own, and you are called when it is done. Write the task in full: it can't see this conversation.",
        ),
        parameters: parameters(
          {
            project: path(),
            task: text(mt('任务，最多 8000 字', 'The task, at most 8000 characters')),
            rights: rights(),
          },
          {
            engine: choice(
              ['zazeduz', 'storm', 'lightning', 'corvash'],
              mt(
                '主人点名时才写：Revazez、Dudor、Reruvovid 或外部外壳',
                'Only when your owner names one: Revazez, Dudor, Reruvovid or an outside shell',
              ),
            ),
            shell: choice(
              ['codex', 'claude', 'antigravity', 'deepseek', 'cursor'],
              mt('corvash 的哪个外壳', 'Which shell of corvash'),
            ),
            model: text(mt('主人点名模型时才写：服务商/模型', 'Only when your owner names a model: provider/model')),
          },
        ),
      },
      {
        family: 'own',
        effect: 'delegate',
        risk: 'floor',
        // The path as the bot wrote it; projectOf examines it when the tool runs.
        target: ({ project }) => ({ path: String(project) }),
        judge: ({ rights: wished }) => ({ reversible: wished === 'read', taintSensitive: true }),
      },
      async (args, { id, signal }) => handedOver(await start(args, id, signal)),
    ),
    botTool<ControlArgs & Record<string, unknown>>(
      {
        name: 'zarize_control',
        label: tx('跟进 Zarize 的任务'),
        description: mt(
          `跟进你交给 Zarize 的会话。status、list、history：现在怎样；read：读会话内容。
steer 马上插一句话，queue 等它做完这一步，withdraw 收回排队的话，stop 停下，stop_background 停掉它的后台命令。
它停下之后：resume 接着做，fork 从它分一段新会话，side 在旁边问一句，transfer 带着说过的话换到 target。message 写要说的话。
adopt 接手主人已有的会话（要写 project 和 rights）。find 在 project 里找会话，projects 列出项目，capabilities 看有哪些引擎。`,
          `Follows sessions that you gave to Zarize. status, list, history: how things stand; read: what was said.
steer interjects at once, queue waits for the current step, withdraw takes back what was queued, stop ends the task, stop_background its background commands.
Once it has ended: resume goes on, fork branches a new session from it, side asks something beside it, transfer moves it to target with all that was said. message is what you want to say.
adopt takes up a session of your owner's (needs project and rights). find looks for sessions in project, projects lists the projects, capabilities the engines.`,
        ),
        parameters: parameters(
          { action: choice(ACTIONS, mt('做什么', 'What to do')) },
          {
            session: text(mt('会话编号', 'The session')),
            message: text(mt('要说的话，或者要找的词', 'What to say, or the words to look for')),
            project: path(),
            rights: rights(),
            target: choice(TARGETS, mt('换到哪里', 'Where to move')),
            up_to: number(
              mt('只算前几轮（read、fork、transfer）', 'Only the first so many turns (for read, fork and transfer)'),
            ),
          },
        ),
      },
      {
        family: 'own',
        effect: 'internal',
        // Arguments may be absent, hence the String calls. A missing session turns into
        // 'undefined', whose nine letters fail the store's pattern, so knownRecord gives no
        // record.
        judge({ action: given, session, project, rights: wished = 'read' }, { tainted }) {
          const action = String(given);
          const record = knownRecord(String(session));
          if (action === 'adopt')
            return {
              ...{ effect: 'delegate', risk: 'floor', reversible: wished === 'read', taintSensitive: true },
              target: { path: String(project), element: `${session} · ${wished}` },
            };
          // What it tells may have been written by anybody.
          if (isOneOf([...LOOKS, 'status', 'history'], action))
            return {
              effect: 'read_local',
              risk: tainted && (action === 'find' || action === 'projects') ? 'medium' : 'low',
              ...(action !== 'capabilities' && { target: { path: record?.project ?? String(project ?? 'Zarize') } }),
            };
          // list, stop, stop_background and withdraw get this far and add nothing to the fixed
          // values above.
          if (!isOneOf([...CONTINUES, ...STEERS], action)) return {};
          // An unknown session counts as one that can write, so a failed lookup leads to the
          // stricter rating. In a tainted run, a read-only session is rated 'low' and any other
          // 'medium'; in an untainted run both are 'low'. The grantKey names the project and not
          // the session, so sessions in one folder share it.
          const isHarmless = record?.readOnly === true;
          return {
            ...{ effect: 'delegate', reversible: false, taintSensitive: !isHarmless },
            risk: tainted && !isHarmless ? 'medium' : 'low',
            ...(record && { target: { path: record.project }, grantKey: `delegate:${record.project}` }),
          };
        },
      },
      (args, { id, signal }) => control(args, id, signal),
    ),
  ];
}
