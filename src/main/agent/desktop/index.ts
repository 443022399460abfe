/*
 * The `desktop_` tools. Whatever can be refused is refused before the user is asked; the core then does the work.
 */
import type { AgentTool, AgentToolResult } from '@earendil-works/pi-agent-core';
import {
  appBlocked,
  checkSteps,
  DESKTOP_TOOL_DECLS,
  type DesktopImage,
  type DesktopPointerOpts,
  type DesktopToolName,
  isTerminalApp,
  maxRisk,
  parseRef,
  sameApp,
  secretStepText,
  stepLine,
  stepsInWords,
  validateSteps,
} from '@lumivane/ai/desktop';
import { checksOfButtons, linesAround, type PermCall, reasonOfSteps } from '@lumivane/ai/guard';
import { mt, tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { type Core, desktopCore, snapGoneText, snapOwnerText } from '../../desktop/index.ts';
import { safeImage } from '../../images/index.ts';
import { createPermits } from './permit.ts';
import { usePointer } from './pointer.ts';

export { forgetDesktopTrust } from './permit.ts';

type Args = Record<string, unknown>;
/**
 * Only desktop_act sets isError here, when the core reports that the steps did not succeed; the
 * other refusals are thrown.
 */
type Out = AgentToolResult<Record<string, never>> & { isError?: true };

export interface DesktopOptions {
  /** Throws for what plan mode or the user's rules refuse. */
  denied(call: PermCall): void;
  /**
   * A function, so that the mode is read at the moment of each check and not fixed when the tools
   * are built.
   */
  bypass(): boolean;
}

/**
 * Missing, mistyped and blank arguments all become '', so callers need a single emptiness test.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
/**
 * Drops only undefined and '': { root: '', surface: 'menu' } becomes { surface: 'menu' }, while
 * false, 0 and null stay.
 */
const given = (fields: Args): Args =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== ''));

/**
 * The image goes through safeImage first; if that yields nothing, the result carries the text
 * alone.
 */
async function result(text: string, image?: DesktopImage): Promise<Out> {
  const picture = image && (await safeImage({ data: image.data, mimeType: image.mime }));
  return { content: [{ type: 'text', text }, ...(picture ? [picture] : [])], details: {} };
}

/** Gives up waiting the moment it is stopped; what still runs sends nothing more. */
async function abortable<Result>(work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  const stopped = () => new Error(mt('已停止', 'Stopped'));
  // Needed before listening: a signal that has already aborted doesn't fire the event again, so
  // the work would start and run on.
  if (signal?.aborted) throw stopped();
  // This promise can only reject, so the race ends with the work's own outcome or with the stop,
  // whichever comes first.
  const { promise, reject } = Promise.withResolvers<never>();
  const onAbort = () => reject(stopped());
  signal?.addEventListener('abort', onAbort);
  return Promise.race([work(), promise]).finally(() => signal?.removeEventListener('abort', onAbort));
}

const needApp = () =>
  new Error(mt('要给 app（desktop_apps 里的应用名）', 'app is required (an app name from desktop_apps)'));

/**
 * Builds the tools for one window and conversation. They share a single permits object, so they
 * all ask through the same place.
 */
export function desktopTools(window: AppWindow, sid: string, { denied, bypass }: DesktopOptions): AgentTool[] {
  const permits = createPermits(window, sid, bypass);

  /** The program that is really touched: a window's own where one is named. */
  async function appFor(core: Core, { app, window_id }: Args): Promise<{ app: string; window_id?: string }> {
    const [name, id] = [textOf(app), textOf(window_id)];
    // Without a window id the name comes back as given, possibly empty; callers that need an app
    // must test for that themselves.
    if (!id) return { app: name };
    const found = await core.appOfWindow(sid, id);
    if (!found)
      throw new Error(
        mt(
          `没找到窗口 ${id}：用 desktop_apps 看现在有哪些窗口`,
          `Window ${id} not found: check the current windows with desktop_apps`,
        ),
      );
    // A wrong name is refused rather than corrected silently. On success the window's real owner
    // is returned, so rules and permits judge that name and not the one the model wrote.
    if (name && !sameApp(name, found))
      throw new Error(
        mt(
          `窗口 ${id} 是「${found}」的，不是「${name}」的：app 写「${found}」`,
          `Window ${id} belongs to "${found}", not "${name}": pass app "${found}"`,
        ),
      );
    return { app: found, window_id: id };
  }

  // Ties a snapshot to the app it was taken from. It throws when the snapshot is gone or belongs
  // to another app than claimed, and returns the owner as the core names it.
  function ownerOf(core: Core, snapshot: string, claimed: string): string {
    const owner = core.snapshotApp(sid, snapshot);
    if (!owner) throw new Error(snapGoneText(snapshot));
    if (!sameApp(owner, claimed)) throw new Error(snapOwnerText(snapshot, owner, claimed));
    return owner;
  }

  // Runs the check by name first, then the core's own; the core's answer is not used, so it can
  // refuse only by throwing.
  async function refuseBlocked(core: Core, app: string): Promise<void> {
    const reason = appBlocked(app);
    if (reason) throw new Error(reason);
    await core.checkApp(app);
  }

  /** The one card that a list of steps calls for. */
  async function permitSteps(
    core: Core,
    app: string,
    snapshot: string,
    steps: Extract<ReturnType<typeof validateSteps>, { ok: true }>['steps'],
    signal?: AbortSignal,
  ): Promise<void> {
    const elementOf = (ref: string) => core.describe(sid, snapshot, [ref])?.[0];
    const ctx = core.riskCtx(sid, app, snapshot);
    const window = core.shown(sid, snapshot);
    // The result must hold one check per step, in step order, because the lines below pair the two
    // by index.
    const checks = checksOfButtons(window, steps, checkSteps(steps, elementOf, app, ctx), elementOf, ctx);
    // A secret step rejects the whole list before any card is shown, and bypass doesn't change
    // that.
    const secret = checks.findIndex(({ risk }) => risk === 'secret');
    if (secret >= 0) throw new Error(secretStepText(secret));
    const runs = checks.some(({ terminal }) => terminal);
    // Either a step that counts as terminal use or the app itself being a terminal is enough.
    const isTerminal = runs || isTerminalApp(app, ctx.bundle);
    const isRisky = maxRisk(checks.map(({ risk }) => risk)) === 'risky';
    // The card has to show what stands there now.
    if (isRisky && !isTerminal && !bypass()) await core.sameStill(sid, snapshot, steps, signal);
    const around = linesAround(window, steps, checks, elementOf);
    const exactly = steps
      .map((step, index) => {
        // If the second step is not of normal risk, its line starts with "⚠ 2. ", and its
        // surrounding lines follow, indented by four spaces. Terminal or risky lists get their
        // steps written in full.
        const mark = checks[index]!.risk === 'normal' ? '' : '⚠ ';
        const line = stepLine(step, step.ref ? elementOf(step.ref) : undefined, { full: isTerminal || isRisky });
        return [`${mark}${index + 1}. ${line}`, ...around[index]!.map((text) => `    ${text}`)].join('\n');
      })
      .join('\n');
    // The summary in words comes first, then the exact steps; an empty summary is filtered out so
    // that the card doesn't open with blank lines.
    const lines = [stepsInWords(steps, elementOf, window?.title), exactly].filter(Boolean).join('\n\n');
    // Measures how long the permit takes. Above 300 ms the elements are compared again before
    // acting; a permit settled faster skips that second look.
    const asked = Date.now();
    // The terminal case is tested first, otherwise its risky steps would get the ordinary risky
    // card. Steps of normal risk in a terminal app that count as no terminal use fall through to
    // the plain app permit.
    if (isTerminal && (isRisky || runs)) await permits.permitTerminal('desktop_act', app, steps, lines, signal);
    else if (isRisky) await permits.permitRisky('desktop_act', app, lines, reasonOfSteps(checks), signal);
    else await permits.permitApp('desktop_act', app, lines, signal);
    // A card takes its time, and meanwhile a button may have become another one.
    if (Date.now() - asked > 300) await core.sameStill(sid, snapshot, steps, signal);
  }

  // Opening and closing share the key 'screen' and the same explanation; only the title differs.
  // Moving a window in also comes here when the work screen isn't open.
  async function permitScreen(action: 'open' | 'close', signal?: AbortSignal): Promise<void> {
    const detail = tx('工作屏是一块你看不见的虚拟屏幕，接在你的屏幕旁边：AI 把要操作的窗口移进去，做完放回原位。');
    const title = action === 'open' ? tx('打开工作屏') : tx('关闭工作屏');
    await permits.permitOnce('screen', 'desktop_screen', title, detail, signal);
  }

  // For a named app the order is: settle which app it is, refuse blocked ones, apply denied, ask,
  // then call the core. Moving the permit earlier would ask the user about something that is
  // refused anyway.
  const calls: Partial<Record<DesktopToolName, (core: Core, args: Args, signal?: AbortSignal) => Promise<Out>>> = {
    async desktop_apps(core) {
      denied({ tool: 'desktop_apps', input: {} });
      return result(await core.apps(sid));
    },

    async desktop_launch(core, args, signal) {
      const app = textOf(args.app);
      if (!app) throw new Error(mt('要给 app（应用名或 bundle id）', 'app is required (an app name or bundle id)'));
      await refuseBlocked(core, app);
      denied({ tool: 'desktop_launch', input: { app } });
      await permits.permitApp('desktop_launch', app, tx('打开这个应用'), signal);
      return result(await core.launch(sid, app, signal));
    },

    async desktop_observe(core, args, signal) {
      if (!textOf(args.app)) throw needApp();
      const { app, window_id } = await appFor(core, args);
      const root = textOf(args.root);
      // A root may carry the snapshot it comes from. Its owner must then be the same app, or the
      // permit for one app would serve to read another; only the throw matters, so the returned
      // name is dropped.
      const qualified = parseRef(root)?.snapshot;
      if (qualified) ownerOf(core, qualified, app);
      await refuseBlocked(core, app);
      // app comes after the spread so that the resolved owner replaces the name in the arguments
      // when the rules are applied.
      denied({ tool: 'desktop_observe', input: { ...args, app } });
      await permits.permitApp('desktop_observe', app, tx('读取界面'), signal);
      const options = {
        app,
        ...given({ window_id, root, surface: textOf(args.surface) }),
        ...(args.skeleton === true && { skeleton: true }),
        ...(args.screenshot === true && { screenshot: true }),
      };
      const { text, image } = await core.observe(sid, options, signal);
      return result(text, image);
    },

    async desktop_act(core, args, signal) {
      const snapshot = textOf(args.snapshot_id).replace(/^@/, '').split(':')[0]!;
      const claimed = textOf(args.app);
      if (!claimed || !snapshot)
        throw new Error(
          mt(
            '要给 app 和 snapshot_id（desktop_observe 给的）',
            'app and snapshot_id (from desktop_observe) are required',
          ),
        );
      const checked = validateSteps(args.steps, snapshot);
      if (!checked.ok) throw new Error(checked.error);
      const { steps } = checked;
      const app = ownerOf(core, snapshot, claimed);
      await refuseBlocked(core, app);
      denied({ tool: 'desktop_act', input: { app, snapshot_id: snapshot, steps } });
      await permitSteps(core, app, snapshot, steps, signal);
      // The look afterwards is on by default; only an explicit false turns it off.
      const options = { app, snapshot_id: snapshot, steps, observe_after: args.observe_after !== false };
      const { text, ok } = await core.act(sid, options, signal);
      // Failed steps are returned with a flag instead of thrown, so the core's text about them
      // still reaches the model.
      return { ...(await result(text)), ...(!ok && { isError: true }) };
    },

    async desktop_screenshot(core, args, signal) {
      const { screen } = args;
      if (screen != null && screen !== '') {
        // "2" becomes 2 and passes, while "1.5" and "abc" (NaN) fail the integer test below. Once
        // screen is given, app and window_id are ignored.
        const wanted = screen === 'work' || screen === 'main' ? screen : Number(screen);
        if (typeof wanted === 'number' && !Number.isInteger(wanted))
          throw new Error(mt('screen 只能是 work、main 或屏幕序号', 'screen must be work, main or a screen index'));
        denied({ tool: 'desktop_screenshot', input: { screen: wanted } });
        const detail = tx('AI 想截一整块屏幕（{screen}）：上面所有窗口的内容它都看得到。', { screen: String(wanted) });
        await permits.permitOnce('shot', 'desktop_screenshot', tx('截取整块屏幕'), detail, signal);
        // Takes the text out and leaves the remaining fields together as the image for result.
        const { text, ...image } = await core.screenshot(sid, { screen: wanted }, signal);
        return result(text, image);
      }
      // A window id alone is enough here, as its owner fills in the app; the name stays empty only
      // when neither was given.
      const target = await appFor(core, args);
      if (!target.app)
        throw new Error(
          mt(
            '要给 app（截这个应用的窗口）或 screen（截整块屏幕）',
            'Give app (to capture its window) or screen (to capture a whole screen)',
          ),
        );
      await refuseBlocked(core, target.app);
      denied({ tool: 'desktop_screenshot', input: { ...target } });
      await permits.permitApp('desktop_screenshot', target.app, tx('截取窗口'), signal);
      const { text, ...image } = await core.screenshot(sid, target, signal);
      return result(text, image);
    },

    async desktop_screen(core, args, signal) {
      const action = textOf(args.action);
      // Actions other than move_in hand app and window_id on as given, without looking up the
      // owner; of these, only open and close ask the user.
      if (action !== 'move_in') {
        const chosen = given({ app: textOf(args.app), window_id: textOf(args.window_id) });
        denied({ tool: 'desktop_screen', input: { action, ...given({ app: chosen.app }) } });
        if (action === 'open' || action === 'close') await permitScreen(action, signal);
        return result(await core.screen(sid, { action, ...chosen }, signal));
      }
      const target = await appFor(core, args);
      if (!target.app) throw new Error(mt('move_in 要 app 或 window_id', 'move_in needs app or window_id'));
      await refuseBlocked(core, target.app);
      denied({ tool: 'desktop_screen', input: { action, ...target } });
      await permits.permitApp('desktop_screen', target.app, tx('把窗口移进工作屏'), signal);
      // A failed status query counts as "not open", so the user is asked about the work screen
      // rather than the move failing here.
      const status = await core.quickStatus().catch(() => undefined);
      if (!status?.screen.open) await permitScreen('open', signal);
      return result(await core.screen(sid, { action, ...target }, signal));
    },

    async desktop_pointer(core, args, signal) {
      const options = args as unknown as DesktopPointerOpts;
      // The pointer gets denied and the same permits object, so the refusing and asking are left
      // to usePointer.
      return result(await usePointer(core, sid, options, { denied, permits }, signal));
    },
  };

  // A declaration without an entry in calls is left out, so the model is never offered a tool that
  // can't run.
  return DESKTOP_TOOL_DECLS().flatMap((declaration) => {
    const call = calls[declaration.name];
    if (!call) return [];
    // The core is fetched on each call and inside abortable, so a stop also ends the wait for the
    // core itself. Missing arguments become an empty object.
    const execute: AgentTool['execute'] = (_, args, signal) =>
      abortable(async () => call(await desktopCore(), (args ?? {}) as Args, signal), signal);
    // Sequential, because an overlapping call could change the screen between another call's
    // checks and its action.
    return [{ ...declaration, executionMode: 'sequential', execute } as AgentTool];
  });
}
