/*
 * Lists up to five MCP servers in a side pane, those that need attention first, each with at most
 * one button. The section appears only where the platform has an MCP interface and is not used
 * remotely. `actionOf` picks the button from the row's state; `act` runs it and reloads the rows,
 * so order and buttons follow the fresh data.
 */
import type { McpRow } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { useState } from 'react';
import { openSettings, useAppStore } from '../../frame/app/index.ts';
import { PaneSection } from '../side-pane/index.ts';
import { ServerIcon } from './ServerIcon.tsx';
import { needsSignIn, toastError, useMcp, useMcpRows } from './use-mcp-rows.ts';

const MOST_ROWS = 5;

const toSettings = () => openSettings('workspace');

/** What wants attention comes first, what is off last. */
const rank = (row: McpRow) => (!row.enabled ? 2 : needsSignIn(row) || row.error ? 0 : 1);

/** The servers in a conversation's overview. */
export function ConnectorsSection() {
  return useAppStore((app) => Boolean(app.platform?.agent?.mcp) && !app.platform?.viaRemote) && <Servers />;
}

/**
 * A component of its own, so that the MCP hooks run only once the check above has passed.
 */
function Servers() {
  const mcp = useMcp();
  const { rows = [], reload } = useMcpRows();
  const [busy, setBusy] = useState<string>();
  if (rows.length === 0) return null;

  // The order of the tests matters: a server that is off is only offered to be connected, even if
  // it also has an error. There is no field for a token here, so that case leads to the settings.
  function actionOf(row: McpRow): [label: string, run: () => unknown] | undefined {
    const { name } = row;
    if (!row.enabled) return [tx('连接'), () => mcp.toggle(name, true)];
    if (needsSignIn(row)) return [tx('登录'), row.signIn.includes('token') ? toSettings : () => mcp.login(name)];
    return row.error ? [tx('重试'), () => mcp.restart(name)] : undefined;
  }

  async function act(name: string, run: () => unknown): Promise<void> {
    setBusy(name);
    try {
      const message = await run();
      if (typeof message === 'string') useAppStore.getState().showToast(message);
    } catch (error) {
      toastError(error);
    }
    // Reached after a failed action too, as the catch has dealt with the error. `busy` is held
    // until the new rows are in, which keeps the buttons of all rows disabled until then.
    await reload();
    setBusy(undefined);
  }

  const more = rows.length > MOST_ROWS ? { label: tx('显示更多'), run: toSettings } : undefined;
  return (
    <PaneSection title={tx('连接器')} more={more}>
      {rows
        .toSorted((a, b) => rank(a) - rank(b))
        .slice(0, MOST_ROWS)
        .map((row) => {
          const action = actionOf(row);
          return (
            <div key={row.name} className="connector-line" title={row.error ?? row.name} data-off={!row.enabled}>
              <ServerIcon row={row} size={16} />
              <span className="pane-row-label">{row.name}</span>
              {busy === row.name && <LoaderCircle className="spin" size={14} aria-hidden />}
              {action && (
                <button type="button" className="pane-more" disabled={!!busy} onClick={() => act(row.name, action[1])}>
                  {action[0]}
                </button>
              )}
            </div>
          );
        })}
    </PaneSection>
  );
}
