/*
 * Manages MCP servers in two sections: catalog connectors, with offers for those not set up yet,
 * and all other servers. A row reports its action to `act`, which opens a dialog or passes the
 * action to `work`; that marks the server as busy, runs the step, shows a failure as a toast and
 * reloads the rows. `dialog` holds one dialog at a time, so opening another replaces it. `probe`
 * runs when the page is first shown and again after changes such as a toggle, a logout or a saved
 * form.
 */
import type { McpRow, ServerRecord } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, Modal, Section } from '../../kit/controls/index.ts';
import { ConnectorIcon } from './ConnectorIcon.tsx';
import { ConnectorTokenForm } from './ConnectorTokenForm.tsx';
import { CATALOG, type Connector, connectorOf } from './catalog.ts';
import { McpPasteForm } from './McpPasteForm.tsx';
import { ServerForm } from './ServerForm.tsx';
import { type RowAction, ServerRow } from './ServerRow.tsx';
import { toastError, useMcp, useMcpRows } from './use-mcp-rows.ts';

/**
 * The one open dialog with the data it needs. An `edit` without `stored` makes a new server.
 */
type Dialog =
  | { kind: 'paste' }
  | { kind: 'edit'; stored?: { name: string; record: ServerRecord } }
  | { kind: 'token'; name: string; connector?: Connector }
  | { kind: 'remove'; name: string };

const FIRST_OFFERS = 6;

/** The catalog's connectors and all other MCP servers. Showing it connects those that are on. */
export function ServerSettings() {
  const mcp = useMcp();
  const onComputer = useAppStore((app) => !app.platform?.viaRemote);
  const { rows, reload, probe } = useMcpRows();
  // Keyed by server name, so that several servers can be worked on side by side.
  const [busy, setBusy] = useState<ReadonlyMap<string, RowAction>>(new Map());
  const [dialog, setDialog] = useState<Dialog>();
  const [offerAll, setOfferAll] = useState(false);
  // Has to stand before the early return, since React needs the same hooks to run on every render.
  useEffect(() => void probe(), [probe]);
  if (!rows) return null;

  // A failing `run` ends as a toast and not as a rejection, so the reload still happens and the
  // busy mark is still cleared after it.
  async function work<T>(name: string, action: RowAction, run: () => Promise<T>): Promise<void> {
    setBusy((now) => new Map(now).set(name, action));
    await run().catch(toastError);
    await reload();
    // Removes the mark only if it is still that of this action. When a toggle starts during a
    // restart, the end of the restart leaves the toggle's mark in place.
    setBusy((now) => new Map([...now].filter(([key, each]) => key !== name || each !== action)));
  }

  // `token`, `remove` and `edit` only open a dialog, and the change itself waits for its answer.
  // The other actions run at once.
  async function act({ name, enabled, connector }: McpRow, action: RowAction): Promise<void> {
    if (action === 'token') return setDialog({ kind: 'token', name, connector: connectorOf(connector) });
    if (action === 'remove') return setDialog({ kind: 'remove', name });
    if (action === 'edit') {
      const record = await mcp.get(name).catch(toastError);
      // After a failed `get` there is no record, and no dialog is opened.
      return setDialog(record ? { kind: 'edit', stored: { name, record } } : undefined);
    }
    await work(name, action, async () => {
      // Only `toggle`, `logout`, `login` and `restart` get this far, and the last two are called
      // by their own names as methods of `mcp`. Chaining `probe` keeps the row busy until it has
      // settled.
      if (action === 'toggle') await mcp.toggle(name, !enabled).then(probe);
      else if (action === 'logout') await mcp.logout(name).then(probe);
      else await mcp[action](name);
    });
  }

  async function add(connector: Connector): Promise<void> {
    const { id, url, tokenUrl } = connector;
    let name = id;
    // A server that doesn't belong to this connector may already bear its id. With `x` and `x-2`
    // taken, the loop stops at `x-3`.
    for (let n = 2; rows?.some((row) => row.name === name); n++) name = `${id}-${n}`;
    const type = url.endsWith('/sse') ? 'sse' : 'http';
    await work(name, tokenUrl ? 'token' : 'login', async () => {
      await mcp.save(name, { url, type, connector: id, auth: tokenUrl ? 'token' : 'oauth' });
      await mcp.toggle(name, true);
      // Brings the new row onto the page before the sign-in starts, so that its busy state and the
      // button to cancel a login can be seen.
      await reload();
      // With a token the work ends here and `saveToken` takes over from the dialog. A login is
      // followed by `probe` whether it succeeds or fails.
      if (tokenUrl) setDialog({ kind: 'token', name, connector });
      else await mcp.login(name).finally(probe);
    });
  }

  const saveToken = (name: string, token: string) =>
    work(name, 'token', async () => {
      // A problem comes back as text. Throwing it makes `work` show it and skips the line that
      // closes the dialog, which stays open for another try.
      const problem = await mcp.setToken(name, token);
      if (problem) throw new Error(problem);
      setDialog(undefined);
    });

  // The forms pass `true` after saving; cancelling closes without a new `probe`.
  function close(changed = false): void {
    setDialog(undefined);
    if (changed) void probe();
  }

  const rowsOf = (areConnectors: boolean) =>
    rows
      .filter((row) => Boolean(row.connector) === areConnectors)
      .map((row) => <ServerRow key={row.name} row={row} busy={busy.get(row.name)} onAction={(to) => act(row, to)} />);
  // No connectors are offered when the app is used remotely, nor any that already has a row.
  const offers = onComputer ? CATALOG.filter(({ id }) => !rows.some((row) => row.connector === id)) : [];
  return (
    <>
      <Section
        title={tx('连接器')}
        note={tx('连上以后，Zarize 和阅读助手就能用这些服务的工具；每次调用照你的权限设置来问。')}
      >
        {rowsOf(true)}
        <div className="row connector-offers">
          {offers.slice(0, offerAll ? undefined : FIRST_OFFERS).map((connector) => (
            <button
              key={connector.id}
              type="button"
              className="btn s"
              aria-label={tx('连接 {name}', { name: connector.name })}
              onClick={() => add(connector)}
            >
              <ConnectorIcon id={connector.id} size={16} />
              {connector.name}
            </button>
          ))}
          {!offerAll && offers.length > FIRST_OFFERS && (
            <button type="button" className="btn s" onClick={() => setOfferAll(true)}>
              {tx('显示更多')}
            </button>
          )}
        </div>
      </Section>
      <Section
        title={tx('其他 MCP 服务器')}
        note={tx('为 Claude 和 Codex 配置的服务器也列在这里。本地命令以你的身份运行，不在沙箱里：只添加你信任的。')}
      >
        {rowsOf(false)}
        <div className="row connector-offers">
          <button type="button" className="btn s" onClick={() => setDialog({ kind: 'edit' })}>
            {tx('添加服务器…')}
          </button>
          <button type="button" className="btn s" onClick={() => setDialog({ kind: 'paste' })}>
            {tx('粘贴配置…')}
          </button>
        </div>
      </Section>
      {dialog?.kind === 'paste' && <McpPasteForm onDone={close} />}
      {dialog?.kind === 'edit' && (
        <ServerForm
          stored={dialog.stored}
          taken={rows.flatMap(({ name, source }) => (source === 'app' ? name : []))}
          onDone={close}
        />
      )}
      {dialog?.kind === 'token' && (
        <Modal title={dialog.connector?.name ?? dialog.name} onClose={() => close()}>
          <ConnectorTokenForm
            c={dialog.connector ?? dialog}
            busy={busy.has(dialog.name)}
            onSave={(token) => saveToken(dialog.name, token)}
            onCancel={() => close()}
          />
        </Modal>
      )}
      {dialog?.kind === 'remove' && (
        <ConfirmDialog
          title={tx('移除「{name}」？', { name: dialog.name })}
          message={tx('它的设置和登录都会从这台电脑上删掉。')}
          ok={tx('移除')}
          danger
          cancelFirst
          onDone={(confirmed) => {
            // Closes before the removal starts. This closure still holds the old `dialog`, so the
            // name remains available.
            close();
            if (confirmed) void work(dialog.name, 'remove', () => mcp.remove(dialog.name));
          }}
        />
      )}
    </>
  );
}
