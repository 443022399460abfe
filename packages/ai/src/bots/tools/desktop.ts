/*
 * Turns the desktop declarations into tools that work on other programs through the provider. A
 * table gives a tool name its act, under which the call is judged, and the function that runs it.
 * Declarations without an entry are dropped, which is how an unattended run goes without
 * `desktop_pointer`.
 */
import { mt } from '@lumivane/core/i18n';
import {
  DESKTOP_TOOL_DECLS,
  type DesktopActOpts,
  type DesktopObserveOpts,
  type DesktopPointerOpts,
  type DesktopScreenOpts,
  type DesktopShotOpts,
  type DesktopToolName,
} from '../../desktop/index.ts';
import type { DesktopAct } from '../../guard/index.ts';
import type { DesktopProvider, ToolsetContext } from '../ports/index.ts';
import { type Args, type BotTool, botTool, type Reply } from './tool.ts';

/**
 * The id serves to look up the judgement of a call; only the pointer needs it.
 */
type Run = (args: Args, signal: AbortSignal | undefined, id: string) => Promise<Reply>;

interface DesktopRun {
  judged: ToolsetContext['judged'];
  /** A bot that works alone gets no real mouse: nobody sees what it does with that. */
  unattended: boolean;
  /** It could work on a screen of its own, and is told so when it works alone. */
  hasScreen: boolean;
}

/**
 * Starts with a line break because it is appended to a description.
 */
const moveFirst = () =>
  mt(
    '\n这是无人值守的运行：动手之前先用 desktop_screen move_in 把要操作的窗口移进工作屏，做完 move_back 放回原位。',
    '\nThis is an unattended run: before you act, move the windows you will operate into the work screen with desktop_screen move_in, and put them back with move_back when done.',
  );

/** Other programs, for a bot whose owner has switched that on. */
export function desktopTools(desktop: DesktopProvider, { judged, unattended, hasScreen }: DesktopRun): BotTool[] {
  // Renames the provider's `mime` to the `mimeType` of a reply, and leaves `images` out when there
  // is no picture.
  const pictured = ({ text, image }: Awaited<ReturnType<DesktopProvider['observe']>>): Reply => ({
    text,
    ...(image && { images: [{ data: image.data, mimeType: image.mime }] }),
  });
  // Partial, since the pointer is missing when `unattended` is true: spreading `false` adds no
  // entry.
  const tools: Partial<Record<DesktopToolName, [act: DesktopAct, run: Run]>> = {
    desktop_apps: ['look', async (_, signal) => ({ text: await desktop.apps(signal) })],
    desktop_launch: ['launch', async ({ app }, signal) => ({ text: await desktop.launch(String(app), signal) })],
    desktop_observe: [
      'look',
      async (args, signal) => pictured(await desktop.observe(args as unknown as DesktopObserveOpts, signal)),
    ],
    desktop_act: [
      'act',
      async (args, signal) => ({ text: await desktop.act(args as unknown as DesktopActOpts, signal) }),
    ],
    desktop_screenshot: [
      'screenshot',
      async (args, signal) => {
        // A screenshot comes flat, with the text beside the image's fields. The rest is gathered
        // into the nested shape that `pictured` takes.
        const { text, ...image } = await desktop.screenshot(args as DesktopShotOpts, signal);
        return pictured({ text, image });
      },
    ],
    desktop_screen: [
      'screen',
      async (args, signal) => ({ text: await desktop.screen(args as unknown as DesktopScreenOpts, signal) }),
    ],
    ...(!unattended && {
      desktop_pointer: [
        'pointer',
        async (args, signal, id) => {
          // The provider gets the apps that were judged for this very call, and an empty list when
          // there was no judgement or it named none.
          const options = args as unknown as DesktopPointerOpts;
          return { text: await desktop.pointer(options, judged(id)?.target?.apps ?? [], signal) };
        },
      ],
    }),
  };
  return DESKTOP_TOOL_DECLS().flatMap((declaration) => {
    const tool = tools[declaration.name];
    if (!tool) return [];
    const [act, run] = tool;
    // Compares the act and not the tool's name, so the hint goes to `desktop_act` and
    // `desktop_screen`. A bot without a screen of its own doesn't get it.
    const isHinted = unattended && hasScreen && ['act', 'screen'].includes(act);
    const description = declaration.description + (isHinted ? moveFirst() : '');
    return [
      botTool<Args>({ ...declaration, description }, { family: 'desktop', act }, (args, { signal, id }) =>
        run(args, signal, id),
      ),
    ];
  });
}
