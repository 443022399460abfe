/*
 * Boils an action down to the one detail worth showing. The checks run in a fixed order, the first
 * filled one wins, and the bare tool name is left when there is none.
 */
import type { PermAction } from '../../guard/index.ts';
import { cutText, oneLine } from '../texts/index.ts';

const DISPLAY_LENGTH = 120;

const displayed = (text: string): string => {
  const line = oneLine(text);
  const short = cutText(line, DISPLAY_LENGTH);
  // The ellipsis is added after the cut, so a shortened text ends one character later than cutText
  // left it.
  return short === line ? line : `${short}…`;
};

/** Names in one line what an action is about. */
export function approvalTarget({ tool, target = {} }: Pick<PermAction, 'tool' | 'target'>): string {
  const { command, mcp, to, element, host, hosts, url, set, setName, path, app } = target;
  if (command) return displayed(command);
  if (mcp) return `${mcp.server} · ${mcp.tool}`;
  if (to?.length) return displayed(to.join(', '));
  if (element) return displayed(host ? `${host} · ${element}` : element);
  if (url) return displayed(host ?? url);
  if (setName ?? set) return (setName ?? set)!;
  if (app) return displayed(app);
  // Splits at both kinds of slash and skips empty parts: "a/b/" gives "b", while "/" alone stays
  // as it is.
  if (path) return displayed(path.split(/[\\/]/).findLast(Boolean) ?? path);
  return hosts?.length ? displayed(hosts.join(', ')) : tool;
}
