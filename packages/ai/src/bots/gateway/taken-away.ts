import type { BotTools } from '@lumivane/core/bots';
import type { GatewayCall } from '../ports/index.ts';

const WEB: ReadonlySet<string> = new Set(['web_search', 'web_fetch', 'download']);

/** Whether its owner has taken a tool away that the run was given when it began. */
export function isTakenAway(
  { mcp, web, screen, desktop, phone }: BotTools,
  { tool, action }: Pick<GatewayCall, 'tool' | 'action'>,
): boolean {
  const server = action.target?.mcp?.server;
  if (server !== undefined) return mcp === 'none' || (mcp !== undefined && !mcp.includes(server));
  if (WEB.has(tool)) return web === false;
  if (tool.startsWith('browser_')) return screen === false;
  if (tool.startsWith('desktop_')) return !desktop;
  return tool.startsWith('phone_') && !phone;
}
