// For values that a person gives to a page without the bot's seeing them. No script ever holds one.
import { script } from './elements.ts';
import { onElement } from './scripts.ts';
import type { ElementInfo, ScriptOpts } from './types.ts';

/** Frames of other sites that hold a card's fields are at most so high, or so large. */
const FRAME_HEIGHT = 120;
const FRAME_AREA = 60_000;
const MOST_BOXES = 300;
const PAY_HOSTS = ['stripe.com', 'stripe.network', 'adyen.com', 'braintreegateway.com', 'paypal.com'];

type Pinned = ScriptOpts & { pin: string };

/** Only text fields: a list's options and an editable region's words would show in the element's name. */
export const secretFillable = ({ secret, editable, tag }: ElementInfo): boolean =>
  secret && editable && (tag === 'INPUT' || tag === 'TEXTAREA');

/** Keeps hold of the element with this number. "ok" or "missing". */
export const SECRET_PIN = (ref: number, { world, pin }: Pinned): string =>
  onElement(ref, { world }, "'missing'", `memory.pin = { id: ${JSON.stringify(pin)}, element }; return 'ok';`);

const onPinned = (opts: Pinned, body: string) => onElement(0, opts, "'missing'", body);

/** Whether what is typed now goes into the pinned field: "ok", "blur" or "missing". `mark`: it is secret from here on. */
export const SECRET_ARM = (mark: boolean, opts: Pinned): string =>
  onPinned(
    opts,
    `if (focused() !== element) return 'blur';
    if (${mark}) memory.secrets.add(element);
    return 'ok';`,
  );

/** Whether something has arrived in it: "ok", "empty", "blur" or "missing". Wherever it went is secret too. */
export const SECRET_MARK = (opts: Pinned): string =>
  script(
    `const there = focused();
    if (there && isTextBox(there)) memory.secrets.add(there);
    const element = byRef();
    if (!element) return 'missing';
    memory.secrets.add(element);
    if (there !== element) return 'blur';
    return element.value ? 'ok' : 'empty';`,
    opts,
  );

export const SECRET_UNPIN = (opts: Pinned): string => onPinned(opts, 'memory.pin = null; return "ok";');

/**
 * To be run before each thing that a person does on the page: masked fields stay secret once the page shows what is in
 * them, and so does another site's frame in which they type. Gives JSON of what the masked ones hold.
 */
export const SECRET_NOTE = script(`
  const there = focused();
  if (there && isFrame(there)) memory.secrets.add(there);
  const held = [...everything()].filter((element) => isTextBox(element) && isSecret(element) && isMasked(element));
  return JSON.stringify(held.map((element) => element.value).filter(Boolean));`);

/** JSON of the `SecretRects` that cover every secret on the page. */
export const SECRET_RECTS = script(`
  const PAY = ${JSON.stringify(PAY_HOSTS)};
  function isPayment(frame) {
    if (/(^|;)\\s*payment(?![\\w-])/i.test(attribute(frame, 'allow'))) return true;
    const host = URL.parse(frame.src || attribute(frame, 'src'), document.baseURI)?.hostname ?? '';
    return PAY.some((name) => host === name || host.endsWith('.' + name));
  }
  const rects = [];
  function cover(element, isHidden = () => true) {
    const { left, top, width, height } = boxOf(element);
    if (width >= 1 && height >= 1 && isHidden(width, height)) rects.push([left, top, width, height]);
  }
  for (const element of everything()) {
    if (rects.length >= ${MOST_BOXES}) break;
    if (isTextBox(element) && element.value !== '' && isSecret(element)) cover(element);
    else if (isFrame(element) && !element.contentDocument)
      cover(element, (width, height) =>
        memory.secrets.has(element) || height <= ${FRAME_HEIGHT} || width * height <= ${FRAME_AREA} || isPayment(element));
  }
  return JSON.stringify({ w: innerWidth, h: innerHeight, rects });`);
