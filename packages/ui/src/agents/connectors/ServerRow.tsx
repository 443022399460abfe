/*
 * Renders one MCP server as a row with its icon, name, state and the actions that fit it. The row
 * keeps no state of its own: `busy` comes from the parent and choices go back through `onAction`,
 * except that it cancels a login and opens the Notion import itself. During a login the icon
 * buttons and the switch are disabled and a cancel button appears.
 */
import type { McpRow } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle, LogOut, Pencil, RotateCw, Trash2 } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { openNotionImport } from '../../library/notion-import/index.ts';
import { connectorOf } from './catalog.ts';
import { ServerIcon } from './ServerIcon.tsx';
import { needsSignIn, useMcp } from './use-mcp-rows.ts';

export type RowAction = 'login' | 'token' | 'logout' | 'restart' | 'toggle' | 'edit' | 'remove';

interface ServerRowProps {
  row: McpRow;
  /** What is being done to it. */
  busy?: RowAction;
  onAction: (action: RowAction) => void;
}

/**
 * The first match wins, so the order ranks the states: a server that is off reads as off even with
 * an error on record, and a running action hides an earlier error.
 */
function stateOf(row: McpRow, busy?: RowAction): string {
  if (busy === 'login') return tx('请在浏览器里完成登录…');
  if (!row.enabled) return tx('已关闭');
  if (busy || row.connecting) return tx('正在连接…');
  if (needsSignIn(row)) return row.signIn.includes('token') ? tx('需要访问令牌') : tx('需要登录');
  // Only a missing list ends here; an empty one is truthy and is counted below as 0 tools.
  if (!row.tools) return row.error ?? tx('用到时再连接');
  return tx('{n} 个工具，约 {tokens} token', { n: row.tools.length, tokens: row.tokens ?? 0 });
}

export function ServerRow({ row, busy, onAction }: ServerRowProps) {
  const mcp = useMcp();
  const onComputer = useAppStore((app) => !app.platform?.viaRemote);
  // The catalog's name is used only while the server bears the connector's id. A further server
  // for the same connector, named like `id-2`, keeps its own name, so the two can be told apart.
  const name = (row.name === row.connector && connectorOf(row.connector)?.name) || row.name;
  // For any other source this is `undefined`, and the row then shows the command, unless it
  // belongs to a connector.
  const from = { claude: 'Claude', codex: 'Codex' }[row.source as string];
  const isOwn = row.source === 'app';
  // Sign-in buttons disappear while an action runs. Below, the browser login also requires that
  // the app is not used remotely, and the token entry that the server is the application's own.
  const signsIn = !busy && needsSignIn(row);
  // A server set up by hand may have any name, so the address in its command is checked as well.
  const isNotion = row.connector === 'notion' || row.name === 'notion' || row.command.includes('mcp.notion.com');

  const button = (label: string, run: () => void) => (
    <button type="button" className="btn s" onClick={run}>
      {label}
    </button>
  );
  const icon = (action: RowAction, label: string, Icon: typeof Pencil) => (
    <IconButton label={label} disabled={busy === 'login'} onClick={() => onAction(action)}>
      <Icon size={15} aria-hidden />
    </IconButton>
  );
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as one row
    <div className="row server-row" role="group" aria-label={name}>
      <ServerIcon row={row} size={22} />
      <span className="row-text">
        <span className="row-label" title={row.command}>
          {name} <small>{from ? tx('来自 {name}', { name: from }) : !row.connector && row.command}</small>
        </span>
        <span className="row-note" data-failed={!busy && Boolean(row.error)} title={row.tools?.join(', ')}>
          {(busy || row.connecting) && <LoaderCircle className="spin" size={12} aria-hidden />}
          {stateOf(row, busy)}
        </span>
      </span>
      <span className="server-actions">
        {busy === 'login' && button(tx('取消'), () => void mcp.cancelLogin())}
        {signsIn && onComputer && row.signIn.includes('browser') && button(tx('登录'), () => onAction('login'))}
        {signsIn && isOwn && row.signIn.includes('token') && button(tx('填写令牌'), () => onAction('token'))}
        {isNotion && row.tools && onComputer && button(tx('导入到 Lumivane'), openNotionImport)}
        {row.loggedIn && icon('logout', tx('退出登录'), LogOut)}
        {row.enabled && icon('restart', tx('重新连接'), RotateCw)}
        {isOwn && icon('edit', tx('编辑'), Pencil)}
        {isOwn && icon('remove', tx('移除'), Trash2)}
        <input
          type="checkbox"
          role="switch"
          className="switch"
          aria-label={name}
          aria-checked={row.enabled}
          checked={row.enabled}
          disabled={busy === 'login'}
          onChange={() => onAction('toggle')}
        />
      </span>
    </div>
  );
}
