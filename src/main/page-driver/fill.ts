// What a person types for a bot: a password, a verification code or a card number, which the bot never sees.
import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { FOCUS, SECRET_ARM, SECRET_MARK, SECRET_PIN, SECRET_UNPIN, secretFillable } from '@lumivane/ai/page-scripts';
import { BOT_MAX } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { type DrivenPage, missingRef } from './page.ts';
import { checkCover, checkElement, PageChanged } from './recheck.ts';
import type { SecretFill } from './types.ts';

/** A page may have put the value into an element's name, which an error would quote. */
function withoutValue(error: unknown, value: string): unknown {
  const { message = '', stack = '' } = Object(error) as Partial<Error>;
  if (!`${message}\n${stack}`.includes(value)) return error;
  return new PageChanged(mt('没填进去：页面变了', 'Not filled: the page changed'));
}

const LOST_FOCUS = (ref: number) =>
  new PageChanged(mt(`焦点不在 [${ref}] 上了：没有填`, `The focus is no longer on [${ref}]: nothing was filled`));

/** Everything up to the moment when the value is in the field. The page runs between the steps, so each looks anew. */
async function type(page: DrivenPage, ref: number, value: string, { expect, signal }: SecretFill): Promise<void> {
  const opts = { ...page.opts, pin: page.opts.pin! };
  const go = () => {
    if (signal?.aborted) throw new PageChanged(mt('没填进去：等太久了', 'Not filled: it took too long'));
  };
  if ((await page.run(SECRET_PIN(ref, opts))) !== 'ok') throw missingRef(ref);
  const now = await page.inspect(ref);
  if (!now) throw missingRef(ref);
  checkElement(ref, expect, now, page.where().url);
  if (!secretFillable(await page.locate(ref, true)))
    throw new PageChanged(
      mt(
        `[${ref}] 不是能填的密码、验证码、卡号框了`,
        `[${ref}] is no longer a password, code or card number field that can be filled`,
      ),
    );
  go();
  const place = await page.locate(ref, false);
  checkCover(ref, place);
  go();
  await page.click(place.x, place.y);
  await sleep(80);
  go();
  if ((await page.run(FOCUS(ref, true, opts))) !== 'ok') throw missingRef(ref);
  go();
  const armed = await page.run(SECRET_ARM(true, opts));
  if (armed === 'missing') throw missingRef(ref);
  if (armed !== 'ok') throw LOST_FOCUS(ref);
  go();
  await page.text(value);
  const arrived = await page.run(SECRET_MARK(opts));
  if (arrived === 'missing') throw missingRef(ref);
  if (arrived === 'blur')
    throw new PageChanged(mt(`填的时候焦点离开了 [${ref}]`, `The focus left [${ref}] while filling`));
  if (arrived !== 'ok') throw new PageChanged(mt(`[${ref}] 里没有填进去`, `Nothing went into [${ref}]`));
}

/** A code that is complete may have sent itself, and Enter would then press something else. */
async function pressEnter(page: DrivenPage, signal?: AbortSignal): Promise<boolean> {
  try {
    await sleep(120);
    const opts = { ...page.opts, pin: page.opts.pin! };
    if (signal?.aborted || (await page.run(SECRET_ARM(false, opts))) !== 'ok') return false;
    await page.key('Enter');
    return true;
  } catch {
    return false;
  }
}

export async function fillSecret(
  pageFor: (pin: string) => Promise<DrivenPage>,
  ref: number,
  value: string,
  options: SecretFill,
): Promise<{ entered?: boolean }> {
  if (typeof value !== 'string' || value === '' || value.length > BOT_MAX.secretValue)
    throw new Error(mt('要填的内容是空的或者太长', 'The value is empty or too long'));
  const { signal, submit } = options;
  if (signal?.aborted) throw new PageChanged(mt('没填进去：等太久了', 'Not filled: it took too long'));
  const pin = randomBytes(8).toString('hex');
  let page: DrivenPage | undefined;
  try {
    page = await pageFor(pin);
    using _ = await page.wc.keepAwake();
    await type(page, ref, value, options);
    const entered = submit ? await pressEnter(page, signal) : undefined;
    page.settle().then(page.acted, () => {});
    return submit ? { entered } : {};
  } catch (error) {
    throw withoutValue(error, value);
  } finally {
    if (page && !page.wc.isDestroyed()) page.run(SECRET_UNPIN({ ...page.opts, pin })).catch(() => {});
  }
}
