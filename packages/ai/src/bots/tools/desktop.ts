import {
  DESKTOP_TOOL_DECLS,
  type DesktopActOpts,
  type DesktopObserveOpts,
  type DesktopShotOpts,
  type DesktopToolName,
} from '../../desktop/index.ts';
import type { DesktopAct } from '../../guard/index.ts';
import type { DesktopProvider } from '../ports/index.ts';
import { type Args, type BotTool, botTool, type Reply } from './tool.ts';

type Run = (args: Args, signal?: AbortSignal) => Promise<Reply>;

/** Other programs, for a bot whose owner has switched that on. */
export function desktopTools(desktop: DesktopProvider): BotTool[] {
  const pictured = ({ text, image }: Awaited<ReturnType<DesktopProvider['observe']>>): Reply => ({
    text,
    ...(image && { images: [{ data: image.data, mimeType: image.mime }] }),
  });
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
        const { text, ...image } = await desktop.screenshot(args as DesktopShotOpts, signal);
        return pictured({ text, image });
      },
    ],
  };
  return DESKTOP_TOOL_DECLS().flatMap((declaration) => {
    const tool = tools[declaration.name];
    if (!tool) return [];
    const [act, run] = tool;
    return [botTool<Args>(declaration, { family: 'desktop', act }, (args, { signal }) => run(args, signal))];
  });
}
