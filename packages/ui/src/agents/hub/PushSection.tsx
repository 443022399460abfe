/*
 * Chooses how reminders reach the phone, and takes the address of the user's own server. `saved`
 * holds what is in force and `entering` marks a custom server that isn't yet, so the picker can
 * show a choice that has not been stored. Both the picker and the address form go through `save`.
 */
import type { PushMode } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useEffect, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { PickerRow, Row, Section } from '../../kit/controls/index.ts';
import { corvash } from './store.ts';

export default function PushSection() {
  const [saved, setSaved] = useState<{ mode: PushMode; server?: string }>();
  /** A server of one's own is in force only once it has an address. */
  const [entering, setEntering] = useState(false);
  const [error, setError] = useState<string>();
  useEffect(() => void corvash().pushGet().then(setSaved, console.warn), []);
  if (!saved) return null;

  async function save(mode: PushMode, server?: string): Promise<void> {
    setEntering(mode === 'custom');
    setError(undefined);
    // Choosing the custom server with no address known only opens the form. Nothing is sent, and
    // `saved.mode` stays in force until an address is submitted.
    if (mode === 'custom' && server === undefined) return;
    try {
      const { ok, ...now } = await corvash().pushSet(mode, server);
      // The answer carries the settings now in force, also after a refusal, so they are shown
      // either way. `entering` is left on when refused, which keeps the form open for a
      // correction.
      setSaved(now);
      if (ok) setEntering(false);
      else setError(tx('请填 https 地址；只有局域网里的服务器可以用 http'));
    } catch (thrown) {
      setError(cleanErrorText(thrown));
    }
  }
  function submit(event: FormEvent<HTMLFormElement>): void {
    event.preventDefault();
    // An emptied field gives an empty string, not `undefined`, so it passes the check in `save`
    // and is sent to be judged there.
    void save('custom', String(new FormData(event.currentTarget).get('server')).trim());
  }

  const mode = entering ? 'custom' : saved.mode;
  // The address input is uncontrolled and reads `defaultValue` only when mounted. Its key is the
  // saved server, so a newly stored address mounts a new input that shows it.
  return (
    <Section
      title={tx('手机推送')}
      note={tx('确认卡片等了 3 分钟还没人看时，经 ntfy 提醒配对的手机。推送里只有件数和一个链接，没有任何内容。')}
    >
      <PickerRow<PushMode>
        label={tx('推送方式')}
        note={mode === 'public' ? tx('公共服务看得到推送的时间和次数') : undefined}
        value={mode}
        options={[
          { value: 'off', label: tx('不推送') },
          { value: 'public', label: tx('公共 ntfy 服务') },
          { value: 'custom', label: tx('我自己的 ntfy 服务器') },
        ]}
        onChange={(picked) => void save(picked, picked === 'custom' ? saved.server : undefined)}
      />
      {mode === 'custom' && (
        <Row label={tx('服务器地址')} note={entering ? tx('保存之后才生效') : undefined}>
          <form className="hub-actions hub-server" onSubmit={submit}>
            <input
              key={saved.server}
              name="server"
              className="text-input"
              aria-label={tx('服务器地址')}
              placeholder="https://ntfy.example.com"
              defaultValue={saved.server}
            />
            <button type="submit" className="btn s">
              {tx('保存')}
            </button>
          </form>
        </Row>
      )}
      {error && (
        <Row
          label={
            <span className="hub-bad" role="alert">
              {error}
            </span>
          }
        />
      )}
    </Section>
  );
}
