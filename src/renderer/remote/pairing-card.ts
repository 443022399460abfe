/*
 * Covers the page with a form for a six-digit code and holds the caller until pairing has
 * succeeded. A submitted code goes through pairByCode, which gets post as its way to reach the
 * computer, and the outcome is either stored by keepPairing or shown as an error in the card. A
 * failed try leaves the card open for another.
 */
import { inOwnLanguage, tx } from '@lumivane/core/i18n';
import { deviceName, type PairReply, pairByCode } from '@lumivane/core/remote';
import { keepPairing } from './login.ts';

async function post(body: Record<string, string>): Promise<PairReply> {
  const request = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) };
  // Only a request that got no response lands here. A refusal by HTTP status is passed on with its
  // status and body.
  const answer = await fetch('/pair', request).catch(() => {
    throw new Error(tx('连不上电脑：确认电脑上的 Lumivane 开着'));
  });
  const { status, ok } = answer;
  // A body that isn't JSON counts as an empty object, so the status still reaches the caller.
  return { status, ok, said: await answer.json().catch(() => ({})) };
}

async function pair(code: string): Promise<void> {
  const given = await pairByCode(post, code, { name: deviceName(navigator) ?? tx('浏览器') });
  const { refused, device, rv, hostId } = (given ?? {}) as Record<string, string | undefined>;
  // Nothing is stored unless all three values are there.
  if (!device || !rv || !hostId) throw new Error(inOwnLanguage(refused ?? '') || tx('配对失败'));
  keepPairing({ d: device, rv, hostId });
}

const markup = () =>
  tx(`<h1>连接电脑上的 Lumivane</h1>
<p>在电脑上打开「设置 → 手机远程」，点「生成配对码」，把 6 位数字填在这里。只需要配对一次。</p>
<input inputmode="numeric" autocomplete="one-time-code" placeholder="······" aria-label="配对码">
<p class="remote-error" role="alert"></p>
<button type="submit" disabled>配对</button>`);

/** Asks for the code that the computer shows, until this device is paired. */
export async function pairPage(): Promise<void> {
  const layer = document.createElement('div');
  layer.className = 'remote-layer';
  const card = document.createElement('form');
  card.innerHTML = markup();
  layer.append(card);
  document.body.append(layer);
  const [input, error, button] = ['input', '.remote-error', 'button'].map((name) => card.querySelector(name));
  const field = input as HTMLInputElement;
  const submit = button as HTMLButtonElement;
  const isWhole = () => field.value.length === 6;
  field.addEventListener('input', () => {
    // Pasted text such as "12 34-567" becomes "123456".
    field.value = field.value.replace(/\D/g, '').slice(0, 6);
    submit.disabled = !isWhole();
  });
  setTimeout(() => field.focus(), 50);
  const paired = Promise.withResolvers<void>();
  card.addEventListener('submit', async (event) => {
    event.preventDefault();
    if (submit.disabled) return;
    submit.disabled = true;
    if (error) error.textContent = '';
    try {
      await pair(field.value);
      layer.remove();
      paired.resolve();
    } catch (reason) {
      if (error) error.textContent = reason instanceof Error ? reason.message : String(reason);
      // The field can be edited during the request, so its present length decides.
      submit.disabled = !isWhole();
    }
  });
  await paired.promise;
}
