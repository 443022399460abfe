/*
 * Shows the state of the command-line tool and the clients that have been allowed, and sends the
 * user's changes to the platform. The page keeps a single `status`, read once at the start and
 * again at each change that `onChanged` reports. Buttons and the switch do not alter it
 * themselves: they pass their request to `send`, and the new state arrives through that same
 * reading. A failed request therefore leaves the page as it was and shows a toast.
 */
import type { ExtClient, ExtStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Fragment, useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { copyText, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { formatSyncTime } from '../../library/sync/index.ts';

const showToast = (text: string) => useAppStore.getState().showToast(text);

/** The page follows by the news of the change. */
const send = (request: Promise<unknown>) => void request.catch((error) => showToast(cleanErrorText(error)));

const Button = ({ text, onClick }: { text: string; onClick: () => void }) => (
  <button type="button" className="btn s" onClick={onClick}>
    {text}
  </button>
);

const Code = ({ text }: { text: string }) => <span className="ext-code">{text}</span>;

/**
 * The order of the checks matters: no path means not installed, and a stale installation is
 * reported as such whether or not it is on the `PATH`. Only a working one gets the plain path,
 * with a remark if the shell would not find it.
 */
function commandNote({ path, stale, onPath }: ExtStatus['cli']) {
  if (!path) return tx('装好后可以在终端里用 lumivane 查看和修改书库');
  if (stale) return <span className="ext-problem">{tx('{path}（已失效，需要重新安装）', { path })}</span>;
  return <Code text={onPath ? path : tx('{path}（不在 PATH 里）', { path })} />;
}

/**
 * The name is added only where the label differs from it. A client named "a" with the label "a 2"
 * that is connected reads "a · 正连着"; with the label "a" it is just "正连着".
 */
function clientNote({ name, label, online, lastSeen }: ExtClient): string {
  const seen = online ? tx('正连着') : tx('上次连接：{time}', { time: formatSyncTime(lastSeen) });
  return label === name ? seen : `${name} · ${seen}`;
}

/** With the whole path, since an agent that is started from the desktop may have another `PATH`. */
async function copyMcpConfig(command: string): Promise<void> {
  // Makes the agent start the command with the single argument `mcp`. `JSON.stringify` also
  // escapes the backslashes of a Windows path, which would break JSON put together by hand.
  const config = JSON.stringify({ mcpServers: { lumivane: { command, args: ['mcp'] } } }, null, 2);
  showToast((await copyText(config)) ? tx('已复制') : tx('复制失败'));
}

/** The `lumivane` command, and the programs that may use the library through it. */
export default function OutsideAgentsSettings() {
  const ext = useAppStore((app) => app.platform!.extAgents!);
  const [status, setStatus] = useState<ExtStatus | null>(null);
  useEffect(() => {
    // A failed reading leaves the last status in place; if it is the first one, the page stays
    // empty and only the toast tells why.
    const read = () => send(ext.status().then(setStatus));
    read();
    // Hands back what `onChanged` returns as the cleanup of the effect, so the listener goes away
    // with the page.
    return ext.onChanged(read);
  }, [ext]);
  if (!status) return null;

  // An `error` is shown above the other sections and not in their place, so the command can still
  // be reinstalled and clients revoked.
  const { error, mode, clients, cli } = status;
  // Decides what is offered: with a path also showing, uninstalling and the MCP configuration,
  // without one only the installation.
  const { path } = cli;
  return (
    <>
      {error && (
        <Section>
          <Row
            label={tx('命令行和外部 agent 现在连不上')}
            note={
              <span className="ext-problem" role="alert">
                {error}
              </span>
            }
          />
        </Section>
      )}
      <Section title={tx('命令行')}>
        <Row label={<Code text="lumivane" />} note={commandNote(cli)}>
          <span className="ext-buttons">
            {path && <Button text={tx('在文件夹里显示')} onClick={() => send(ext.reveal())} />}
            {path && <Button text={tx('卸载')} onClick={() => send(ext.uninstallCli())} />}
            <Button text={path ? tx('重新安装') : tx('安装')} onClick={() => send(ext.installCli())} />
          </span>
        </Row>
        {path && (
          <Row label={tx('MCP 服务器')} note={tx('把「lumivane mcp」加进别的 agent 的 MCP 设置，它就能用书库工具')}>
            <Button text={tx('复制配置')} onClick={() => send(copyMcpConfig(path))} />
          </Row>
        )}
      </Section>
      <Section title={tx('已允许的 agent')}>
        <SwitchRow
          label={tx('每个改动都问我')}
          note={tx('关着的时候，只有删除原文、从敏感位置导入和权限规则要求的操作才会问')}
          checked={mode === 'manual'}
          onChange={(on) => send(ext.set({ mode: on ? 'manual' : 'auto' }))}
        />
        {clients.length === 0 && <Row label={tx('还没有允许任何 agent')} note={tx('第一次连接时会在这里问你')} />}
        {clients.map((client) => (
          <Fragment key={client.id}>
            <Row label={client.label} note={clientNote(client)}>
              <Button text={tx('取消授权')} onClick={() => send(ext.revoke(client.id))} />
            </Row>
            {client.projects.map((project) => (
              <Row
                key={project}
                label={
                  <span className="ext-project">
                    <Code text={project} />
                  </span>
                }
                note={tx('可运行 AI 任务')}
              >
                <Button text={tx('撤销此项目')} onClick={() => send(ext.revokeProject(client.id, project))} />
              </Row>
            ))}
          </Fragment>
        ))}
      </Section>
    </>
  );
}
