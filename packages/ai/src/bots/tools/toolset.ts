/*
 * Assembles everything that a bot's run can do: its tools, its system prompt and the functions
 * that judge a call. For each run it first reads the computer, the Collections, the connectors and
 * both memories, then builds the tools from these and from the bot's settings. Each tool carries a
 * binding, and recordOf uses it to pick the classifier that turns a call into a permission record.
 * When the list grows too long, connector tools give way to a pair that stands for them, and meant
 * leads such a call back to the real tool. Taint is looked up at the time of use, so it may change
 * during the run.
 */
import { type BotId, type BotLimits, type BotRun, type RunId, SHARED_MEMORY } from '@lumivane/core/bots';
import {
  actionOf,
  classifyAction,
  classifyDesktopAction,
  classifyPageAction,
  normalizeAbsPath,
  type PermAction,
} from '../../guard/index.ts';
import { classifyPhoneAction } from '../../phone/index.ts';
import { coreOf, memoryPrompt } from '../files/index.ts';
import type {
  ActionFacts,
  BotPorts,
  BotScreen,
  McpElicitResult,
  Toolset,
  ToolsetContext,
  ToolsetPort,
} from '../ports/index.ts';
import { readOutside } from '../taint/index.ts';
import { dayKey } from '../usage/index.ts';
import { browserTools } from './browser.ts';
import { commandTools, fileTools, handingTool } from './computer.ts';
import { desktopTools } from './desktop.ts';
import { dudorTool } from './dudor.ts';
import { libraryTools } from './library.ts';
import { type AskOwner, mcpTools } from './mcp.ts';
import { type MemoryPort, memoryTools } from './memory.ts';
import { askingTools, type OwnerContext, routineTools, todoTool } from './owner.ts';
import { botPhoneTools } from './phone.ts';
import { systemPrompt } from './prompt.ts';
import { screenPage } from './screen-page.ts';
import { subagentTool } from './subagents.ts';
import type { Args, BotTool, OwnBinding } from './tool.ts';
import { webTools } from './web.ts';
import { widgetTools } from './widgets.ts';

/**
 * What the host of the bots supplies. The optional members switch abilities on: without useScreen
 * there are no browser tools.
 */
export interface ToolsetOptions {
  ports: Pick<BotPorts, 'computer' | 'library' | 'mcp' | 'web' | 'clock' | 'log' | 'models'>;
  limits(): BotLimits;
  memory: MemoryPort;
  /**
   * Read once for each toolset, so a Collection added later is unknown to that run.
   */
  sets(): Promise<readonly { id: string; name: string }[]> | readonly { id: string; name: string }[];
  skill?: OwnerContext['skill'];
  /** What the bot must know of the chat that it works in. */
  place?(run: BotRun): string | undefined;
  /** The bot's screen, awake and for this run alone. */
  useScreen?(bot: BotId, run: RunId, signal?: AbortSignal): Promise<BotScreen>;
  /** Passes on what a connector asks during a call. */
  askOwner?(run: BotRun, ...question: Parameters<AskOwner>): Promise<McpElicitResult>;
  /** Further tools, such as those by which bots speak to each other. */
  more?(context: ToolsetContext): BotTool[] | Promise<BotTool[]>;
}

/** Providers refuse a request with more. */
const MOST_TOOLS = 128;

/** What a bot's run can do. What its computer or its settings don't offer is left out. */
export function createToolset({
  ports,
  limits,
  memory,
  sets: readSets,
  skill,
  place: aboutPlace,
  useScreen,
  askOwner,
  more,
}: ToolsetOptions): ToolsetPort {
  // Values such as unattended and routineAllow are taken from the run as it is now. What may
  // change later is fetched through context.run() instead.
  return async (context): Promise<Toolset> => {
    const { bot, config, session, hasReadCards } = context;
    const run = context.run();
    const computer = ports.computer(bot.computer);
    const { mcp: servers } = config.tools;
    // These reads don't depend on each other and run side by side. If one of them fails, no
    // toolset is made. With 'none' the connectors aren't asked at all.
    const [info, roots, sets, offered, shared, own, further] = await Promise.all([
      computer.info(),
      computer.fs.roots(bot.id),
      readSets(),
      servers === 'none' ? [] : ports.mcp.tools(servers),
      memory.read(SHARED_MEMORY),
      memory.read(bot.id),
      more?.(context) ?? [],
    ]);
    // Asked only once the tools have been fetched. A port that can't tell counts as having reached
    // every server.
    const unreached = servers === 'none' ? [] : ((await ports.mcp.unreached?.(servers)) ?? []);
    const { now } = ports.clock;
    // A function, not a value, because the run may read outside content after its tools were
    // built.
    const tainted = () => readOutside(context.run().taint);
    // An exact id wins. A name is compared without regard to case or outer blanks, and counts only
    // if a single Collection bears it. With sets named Poems and poems, "POEMS" gives null instead
    // of a guess, and the caller must use the id.
    const findSet = (wanted: string) => {
      const name = wanted.trim().toLowerCase();
      const named = sets.filter((set) => set.name.trim().toLowerCase() === name);
      return sets.find(({ id }) => id === wanted) ?? (named.length === 1 ? named[0] : null);
    };
    // Relative paths start from the bot's own folder. A path that can't be normalized is passed on
    // as it was given.
    const resolvePath = (path: string) => normalizeAbsPath(path, roots.own, roots.windows) ?? path;
    const place = { computer, bot: bot.id, run: run.id, session, sandboxed: info.caps.confineWrites };
    // A subagent can't ask the owner, whom nearly everything there needs.
    function screenTools(): BotTool[] {
      const { screens } = computer;
      // Only an explicit false turns the screen off; a setting left out leaves it on. The computer
      // must have screens and the host must supply useScreen.
      if (!screens || !useScreen || config.tools.screen === false) return [];
      const use = (signal?: AbortSignal) => useScreen(bot.id, run.id, signal);
      return browserTools({ bot: bot.id, screens, clock: ports.clock, judged: context.judged, use });
    }
    // Unlike web and screen, the desktop and the phone stay off until the settings turn them on.
    // The desktop also needs a computer that is capable of it.
    const desktop = info.caps.desktopControl && config.tools.desktop ? await computer.desktop?.(session) : undefined;
    const connected = config.tools.phone ? computer.phone?.() : null;
    const phone = connected && botPhoneTools(connected, session);
    // The part of the tools that a subagent may get as well. What is added only to the full list
    // below, such as screen, desktop, memory and questions to the owner, stays with the bot
    // itself.
    const ownWork: BotTool[] = [
      ...fileTools(place),
      ...commandTools(place),
      ...(config.tools.web === false ? [] : webTools(ports.web, computer, bot.id, run.unattended)),
      ...(ports.library
        ? libraryTools(ports.library, { runId: run.id, session, hasReadCards }, { findSet, resolvePath })
        : []),
      ...mcpTools(ports.mcp, offered, session, askOwner && ((...question) => askOwner(context.run(), ...question))),
    ];
    // The subagent tool gets its tools and prompt as functions, because isOffered and prompt are
    // declared further down. Calling either function while this list is being built would throw.
    const tools: BotTool[] = [
      ...ownWork,
      handingTool(place),
      ...(config.tools.widget === false ? [] : widgetTools(session)),
      subagentTool(
        context,
        ports,
        () => ownWork.filter(isOffered).map(({ tool }) => tool),
        () => prompt,
        roots.windows,
      ),
      ...(info.caps.confineWrites && computer.storm?.available() ? [dudorTool(computer.storm, context)] : []),
      ...screenTools(),
      ...(desktop
        ? desktopTools(desktop, {
            judged: context.judged,
            unattended: run.unattended,
            hasScreen: info.caps.workScreen,
          })
        : []),
      ...(phone ? phone.tools.map((tool): BotTool => ({ tool, binding: { family: 'phone' } })) : []),
      ...memoryTools(memory, bot.id, now, tainted),
      ...askingTools({ bot, now, limits, sets: () => sets, skill }),
      ...(run.routineAllow ? routineTools() : []),
      todoTool(),
      ...further,
    ];
    // Holds retired tools too, so a call to one can still be judged. Names must be unique: of two
    // tools with one name, only the later would be found here.
    const byName = new Map(tools.map((one) => [one.tool.name, one]));
    // Tools of the form 'pair' aren't counted, since they are there to replace the others. With
    // 128 remaining tools the list stays as it is; with 129 it is long.
    const isLong = tools.filter(({ form }) => form !== 'pair').length > MOST_TOOLS;
    // A long list drops the tools of form 'each', a short one those of form 'pair'. Tools without
    // a form are offered in both cases.
    const isOffered = ({ form }: BotTool) => form !== (isLong ? 'each' : 'pair');

    // The call that a call stands for, as when mcp_call names a connector's tool. Undefined for
    // tools that stand only for themselves.
    const meant = (name: string, args: Args) => byName.get(name)?.meant?.(args);

    /** Without these words the card shows the arguments alone. */
    async function withAbout(action: PermAction, about: Promise<string>): Promise<PermAction> {
      // A failure to make the text doesn't stop the judging; the action is then returned without
      // it.
      const text = await about.catch(() => '');
      return text ? { ...action, about: text } : action;
    }

    // Builds the record from the tool's own binding, with 'low' as the risk if none is set. The
    // result of judge is spread last, so it can override the effect, risk or target for these
    // arguments, as when a change of memory is raised to 'floor'.
    async function ownRecord(name: string, args: Args, facts: ActionFacts, binding: OwnBinding): Promise<PermAction> {
      return actionOf(name, args, {
        effect: binding.effect,
        risk: binding.risk ?? 'low',
        family: name,
        ...(binding.target && { target: binding.target(args) }),
        ...(await binding.judge?.(args, facts)),
      });
    }

    // The order of the cases matters. An unknown name gives undefined, and a call that stands for
    // another is judged as that one before its own family is looked at. What belongs to no special
    // family goes to classifyAction.
    function recordOf(name: string, args: Args, facts: ActionFacts) {
      const { binding, about: tell } = byName.get(name) ?? {};
      if (!binding) return undefined;
      const known = { ...facts, caps: info.caps, roots, resolveSet: findSet };
      const call = meant(name, args);
      // Name, arguments and binding all come from the inner call, so going through the pair gives
      // the same verdict as calling the tool directly.
      if (call) return classifyAction(call.tool, call.args, known, call.binding);
      if (binding.family === 'own') return ownRecord(name, args, facts, binding);
      if (binding.family === 'desktop') return desktop && classifyDesktopAction(name, args, binding.act, desktop);
      if (binding.family === 'phone') return phone ? classifyPhoneAction(name, args, phone.facts) : undefined;
      if (binding.family !== 'page') {
        const action = classifyAction(name, args, known, binding);
        return tell ? withAbout(action, tell(args)) : action;
      }
      // Looked up for each call, since the page may have changed since the last one. Without a
      // screen the page facts are left out.
      const screen = computer.screens?.get(bot.id);
      return classifyPageAction(name, args, { ...known, ...(screen && { page: screenPage(screen) }) }, binding.act);
    }

    // Made once from the memories read above. What the bot writes during this run doesn't change
    // its prompt.
    const remembered = memoryPrompt({ shared, own });
    const about = aboutPlace?.(run);
    const prompt = systemPrompt({
      bot,
      run,
      info,
      workspace: roots.own,
      today: dayKey(now()),
      ...(remembered && { memory: remembered.text }),
      ...(about && { about }),
      unreached,
    });
    // Every built tool ends up in either tools or retired, depending on the length of the list. In
    // memories, the bot's own entries are cut down to what coreOf keeps, while the shared ones go
    // out whole.
    return {
      systemPrompt: prompt,
      ...(remembered && { memory: remembered.entries }),
      unreached,
      memories: { shared, own: { ...own, entries: coreOf(own) } },
      tools: tools.filter(isOffered).map(({ tool }) => tool),
      retired: tools.flatMap((one) => (isOffered(one) ? [] : one.tool)),
      recordOf,
      meant,
    };
  };
}
