/*
 * Shows the ways by which devices connect: the local addresses, Tailscale, the tunnel and extra
 * host names. `tailscaleNote` and `tunnelNote` turn the status into the line under each switch.
 * The tunnel and the host names go through `change`, whose answer is the new status. Tailscale
 * goes through `ask` instead, because its answer can carry a failure code, which is kept in
 * `where` and decides which help button appears.
 */
import type { RemoteStatus, TsSetResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useState } from 'react';
import { Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import type { RemoteView } from './use-remote.ts';

/**
 * Derived from the result type, so a code added there fails to compile here until `failures` has a
 * text for it.
 */
type Failure = Extract<TsSetResult, { ok: false }>['code'];

/**
 * Functions rather than strings, so that each text is looked up in the language in use when it is
 * shown and not while the module loads.
 */
const failures: Record<Failure, () => string> = {
  missing: () => tx('这台电脑上没有装 Tailscale'),
  login: () => tx('Tailscale 还没有登录或没有开'),
  'https-off': () => tx('要先在 Tailscale 的管理页面里打开 HTTPS 证书'),
  permission: () => tx('Tailscale 不让 Lumivane 改设置：需要管理员权限'),
  conflict: () => tx('Tailscale 的 443 端口已经给了别的服务'),
  timeout: () => tx('Tailscale 没有回应，请再试一次'),
  failed: () => tx('Tailscale 没能接通'),
};

/**
 * The order sets what is told first: an error hides the address, and an address hides the
 * progress. Only when there is none of these does the note depend on `enabled`.
 */
function tunnelNote({ tunnelState, enabled }: RemoteStatus) {
  const { state, url, error, progress } = tunnelState;
  if (error) return <span className="remote-problem">{error}</span>;
  if (url) return <span className="remote-address">{url}</span>;
  if (state === 'downloading') return tx('正在下载通道程序… {percent}%', { percent: progress });
  if (state === 'starting') return tx('正在建立通道…');
  return enabled
    ? tx('不在家里也能连：这台电脑会有一个公开网址，经 Cloudflare 转到这里')
    : tx('打开手机远程后才会建立');
}

/**
 * Information that hasn't come yet reads the same as a missing installation. The address appears
 * only while remote access is enabled and `serve` is `ours`; with `ours` but remote access off,
 * the general line at the end is shown.
 */
function tailscaleNote({ tailscale: { info }, enabled }: RemoteStatus) {
  if (!info || info.state === 'missing') return tx('只有你自己的设备能连，地址是 HTTPS。要先装好并登录 Tailscale');
  if (info.state === 'login') return failures.login();
  if (info.serve === 'conflict') return failures.conflict();
  if (info.serve === 'ours' && enabled) return <span className="remote-address">{info.url}</span>;
  return tx('只有你自己的设备能连，地址是 HTTPS');
}

/** The roads by which devices get here. */
export function LinesSection({ remote, status, busy, ask, change, showToast }: RemoteView & { status: RemoteStatus }) {
  const [where, setWhere] = useState<{ code: Failure; url?: string }>();
  const { addresses, port, running, tunnel, tailscale, hosts } = status;

  async function setTailscale(on: boolean): Promise<void> {
    // Clears the last failure before the request, so its row and button don't stay beside a new
    // attempt.
    setWhere(undefined);
    const answer = await ask(remote.tailscaleSet(on));
    // `ask` gives undefined when the request itself was rejected, and has then shown the error
    // already. What remains after this line is an answer that arrived but says no.
    if (!answer || answer.result.ok) return;
    // The row stays until the next attempt, whereas the toast passes. For `https-off`, the `url`
    // kept here is handed on when the admin page is opened.
    setWhere(answer.result);
    showToast(failures[answer.result.code]());
  }

  // The field is uncontrolled and keyed by the joined host list. A status with other hosts
  // therefore mounts a new field filled with them, while one with the same hosts leaves unsaved
  // typing alone.
  function saveHosts(event: FormEvent<HTMLFormElement>): void {
    event.preventDefault();
    const text = String(new FormData(event.currentTarget).get('hosts') ?? '');
    // Splits at whitespace, at both kinds of comma and at `、`. Typing ` nas.home， pc.home` first
    // gives an empty piece, `nas.home` and `pc.home`; the filter drops the empty one. A blank
    // field sends an empty list, which is how the names are cleared.
    change(remote.setHosts(text.split(/[\s,，、]+/).filter(Boolean)));
  }

  return (
    <Section title={tx('连接方式')}>
      {running &&
        addresses.map(({ address, kind }) => (
          <Row
            key={address}
            label={kind}
            note={<span className="remote-address">{`http://${address}:${port}`}</span>}
          />
        ))}
      <SwitchRow
        label="Tailscale"
        note={tailscaleNote(status)}
        checked={tailscale.enabled}
        disabled={busy}
        onChange={(on) => void setTailscale(on)}
      />
      {where && (
        <Row label={<span className="remote-problem">{failures[where.code]()}</span>}>
          <span className="remote-buttons">
            {where.code === 'missing' && (
              <button type="button" className="btn s" onClick={() => void ask(remote.tailscaleOpen('download'))}>
                {tx('下载 Tailscale')}
              </button>
            )}
            {where.code === 'login' && (
              <button type="button" className="btn s" onClick={() => void ask(remote.tailscaleOpen('app'))}>
                {tx('打开 Tailscale')}
              </button>
            )}
            {where.code === 'https-off' && (
              <button
                type="button"
                className="btn s"
                onClick={() => void ask(remote.tailscaleOpen('admin', where.url))}
              >
                {tx('打开管理页面')}
              </button>
            )}
          </span>
        </Row>
      )}
      <SwitchRow
        label={tx('外网通道')}
        note={tunnelNote(status)}
        checked={tunnel}
        disabled={busy}
        onChange={(on) => change(remote.set({ tunnel: on }))}
      />
      <form onSubmit={saveHosts}>
        <Row label={tx('这台电脑的其他名字')} note={tx('用自己的域名连接时填在这里，用空格隔开')}>
          <span className="remote-buttons">
            <input
              key={hosts.join()}
              className="text-input"
              name="hosts"
              defaultValue={hosts.join(' ')}
              aria-label={tx('这台电脑的其他名字')}
              autoComplete="off"
            />
            <button type="submit" className="btn s" disabled={busy}>
              {tx('保存')}
            </button>
          </span>
        </Row>
      </form>
    </Section>
  );
}
