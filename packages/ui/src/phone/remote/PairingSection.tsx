/*
 * Makes a pairing code and shows it with an address to open, both as text and as a QR code.
 * `roadsOf` draws the addresses from the status, and the user may pick another than the first. The
 * button goes through `open`, which settles the tunnel question, then sets the tunnel and asks for
 * the code. The second request waits for the first, and if the first fails no code is made.
 */
import type { RemoteStatus } from '@lumivane/core/channels';
import type { DevicePerm } from '@lumivane/core/device-rights';
import { clockStyle, langTag, tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Picker, Row, Section, Segments } from '../../kit/controls/index.ts';
import { permChoices } from './perm-choices.ts';
import { QrView } from './QrView.tsx';
import type { RemoteView } from './use-remote.ts';

/** The addresses that a phone's browser can open, the likeliest first. */
function roadsOf({ addresses, port, tailscale: { info }, tunnelState }: RemoteStatus) {
  const near = addresses.map(({ address, kind }) => ({ kind, url: `http://${address}:${port}` }));
  const far = [
    { kind: 'Tailscale', url: info?.serve === 'ours' ? info.url : null },
    { kind: tx('外网通道'), url: tunnelState.url },
  ];
  // Drops the roads without an address. With one local address and neither Tailscale nor the
  // tunnel up, a single entry is left, and the picker, which needs more than one, stays hidden.
  return [...near, ...far].flatMap(({ kind, url }) => (url ? { url, kind } : []));
}

const time = (until: number) => new Date(until).toLocaleTimeString(langTag(), clockStyle());

interface Props extends RemoteView {
  status: RemoteStatus;
  /** Goes on once it is settled whether this also opens the tunnel. */
  open(next: (tunnel: boolean) => void): void;
}

/** Shows the code by which a new device gets in. */
export function PairingSection({ remote, status, busy, change, open }: Props) {
  // Changing this sends nothing by itself; the value goes along when the next code is made.
  const [perm, setPerm] = useState<DevicePerm>('approve');
  const { code, codeUntil, running } = status;
  // Keeps the URL and not a position in the list, because the roads can change with each status.
  const [picked, setPicked] = useState('');
  const roads = roadsOf(status);
  // Falls back to the first road while nothing is picked or when the picked one has gone. With no
  // roads at all it is undefined, so the QR code is left out and a text about the missing network
  // takes its place.
  const address = roads.find(({ url }) => url === picked)?.url ?? roads[0]?.url;
  const choices = permChoices();
  const onWindows = useAppStore((app) => app.platform?.os === 'win');
  const firewall = tx('Windows 防火墙可能会问要不要允许「Node.js」：那就是 Lumivane，请允许。');
  return (
    <Section
      title={tx('配对新设备')}
      note={tx('局域网地址走普通 HTTP：只在你信任的网络里用它，在外面请用 Tailscale 或外网通道。')}
    >
      <Row label={tx('新设备的权限')} note={choices.find(({ value }) => value === perm)?.note}>
        <Segments label={tx('新设备的权限')} value={perm} options={choices} onChange={setPerm} />
      </Row>
      {code && running && (
        <div className="remote-code">
          {address && <QrView text={address} size={150} />}
          <div>
            <p>{tx('在手机的浏览器里打开')}</p>
            <p className="remote-address">{address ?? tx('这台电脑没有连上网络')}</p>
            {address && roads.length > 1 && (
              <Picker
                title={tx('连接方式')}
                value={address}
                options={roads.map(({ url, kind }) => ({ value: url, label: `${kind} · ${URL.parse(url)?.hostname}` }))}
                onChange={setPicked}
              />
            )}
            <b>{`${code.slice(0, 3)} ${code.slice(3)}`}</b>
            <p>{tx('{time} 前有效，只能用一次', { time: time(codeUntil ?? 0) })}</p>
          </div>
        </div>
      )}
      <Row label={code ? tx('换一个配对码') : tx('把手机连上来')} note={onWindows && firewall}>
        <button
          type="button"
          className={code ? 'btn s' : 'btn p'}
          disabled={busy}
          onClick={() => open((tunnel) => change(remote.set({ tunnel }).then(() => remote.newCode(perm))))}
        >
          {tx('生成配对码')}
        </button>
      </Row>
    </Section>
  );
}
