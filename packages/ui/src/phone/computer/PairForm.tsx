/*
 * Collects an address and a six-digit code, checks both and hands them to `onPair`; the pairing
 * itself and its progress belong to the parent. Problems found here and those reported from
 * outside share one line below the fields.
 */
import { tx } from '@lumivane/core/i18n';
import { baseOf } from '@lumivane/core/remote';
import { type FormEvent, useState } from 'react';

interface Props {
  busy: boolean;
  /**
   * Shown only while the form has no message of its own.
   */
  err?: string | undefined;
  onPair(addresses: string[], code: string): void;
}

/** Pairs this phone with a computer by what its settings show. */
export function PairForm({ busy, err, onPair }: Props) {
  const [address, setAddress] = useState('');
  const [code, setCode] = useState('');
  // The form's own message. It is cleared by typing in either field, not by submitting.
  const [own, setOwn] = useState('');

  function submit(event: FormEvent): void {
    event.preventDefault();
    // The address is checked first, so with both fields wrong only its message shows. What is
    // passed on is the result of `baseOf`, not the typed text.
    const base = baseOf(address);
    if (!base) setOwn(tx('地址格式不对'));
    else if (!/^\d{6}$/.test(code)) setOwn(tx('配对码是 6 位数字'));
    else onPair([base], code);
  }
  return (
    <form className="computer-pair" onSubmit={submit}>
      <h2>{tx('连接电脑上的 lumivane')}</h2>
      <ol>
        <li>{tx('电脑上打开 lumivane 的「设置 → 手机远程」，打开开关，点「生成配对码」。')}</li>
        <li>
          {tx(
            '用手机自带的相机扫电脑屏幕上的二维码，点弹出的链接，就会回到这里自动连上。手机和电脑在不在同一个网络都可以。',
          )}
        </li>
      </ol>
      <p>{tx('扫不了码时，手动填：')}</p>
      <input
        type="text"
        inputMode="url"
        autoCapitalize="off"
        autoCorrect="off"
        spellCheck={false}
        placeholder={tx('电脑上显示的地址')}
        aria-label={tx('电脑上显示的地址')}
        value={address}
        onChange={({ currentTarget }) => {
          setOwn('');
          setAddress(currentTarget.value);
        }}
      />
      <input
        type="text"
        inputMode="numeric"
        autoComplete="one-time-code"
        placeholder={tx('6 位配对码')}
        aria-label={tx('6 位配对码')}
        value={code}
        onChange={({ currentTarget }) => {
          setOwn('');
          // Pasted codes may hold spaces or dashes: "123-456 7" becomes "123456". The button stays
          // disabled until six digits are there.
          setCode(currentTarget.value.replace(/\D/g, '').slice(0, 6));
        }}
      />
      {(own || err) && (
        <p className="computer-problem" role="alert">
          {own || err}
        </p>
      )}
      <button type="submit" className="btn p" disabled={busy || !address.trim() || code.length < 6}>
        {busy ? tx('正在配对…') : tx('连接')}
      </button>
    </form>
  );
}
