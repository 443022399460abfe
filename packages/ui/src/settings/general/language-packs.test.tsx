import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { keptPagePacks, type Platform } from '../../kit/platform/index.ts';
import { LanguageSection } from './LanguageSection.tsx';

// Hoisted so that it runs before the imports, for modules that read the environment as they load.
vi.hoisted(() => {
  vi.stubEnv('VITE_LANGUAGE_PACKS', 'https://packs.example/v1/');
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
});

const pack = '{"语言":"Langue"}';
let serve: (name: string) => Response;
let told: unknown[][];

// Cuts off the base address, so `serve` sees just a name such as `index.json`.
vi.stubGlobal('fetch', async (address: URL) => serve(address.href.replace('https://packs.example/v1/', '')));
/**
 * Each entry ends with the packs kept in the page at the moment of the call, which lets a test
 * check the order of steps as well as the arguments.
 */
const tell =
  (what: string) =>
  async (...args: unknown[]) =>
    void told.push([what, ...args, keptPagePacks().join()]);
const platform = { setLang: tell('setLang'), savePack: tell('savePack'), deletePack: tell('deletePack') };
useAppStore.setState({ platform: platform as unknown as Platform });

async function open() {
  const place = document.createElement('div');
  // Awaiting `act` lets the effects run, so the request for the index is under way before a test
  // looks at the chips.
  await act(async () => createRoot(place).render(<LanguageSection />));
  const chip = (lang: string) => place.querySelector<HTMLButtonElement>(`button[lang=${lang}]`);
  return { place, chip };
}
const press = (button: Element | null) => act(async () => (button as HTMLElement).click());

// Packs and the chosen language would otherwise carry over from one test to the next through
// `localStorage`.
beforeEach(() => {
  localStorage.clear();
  told = [];
  serve = (name) => (name === 'index.json' ? Response.json({ fr: { size: 300 } }) : new Response(pack));
});

it('saves a pack before it changes the language, and removes it again', async () => {
  const { place, chip } = await open();
  expect(chip('fr')?.title).toBe('下载语言包 · 1 KB');
  await press(chip('fr'));
  // The empty string shows that the page kept no pack when `savePack` was called, and `fr` that it
  // did by the time of `setLang`.
  expect(told).toEqual([
    ['savePack', 'fr', pack, ''],
    ['setLang', 'fr', true, 'fr'],
  ]);
  await press(place.querySelector('[title=删除语言包]'));
  expect(told.at(-1)).toEqual(['deletePack', 'fr', '']);
});

it('shows how far a download is, and stays in its language when it fails', async () => {
  // This first writer only gives `send` its type and a value; `serve` puts the real one in its
  // place when the pack is requested.
  let send = new TransformStream<Uint8Array>().writable.getWriter();
  serve = (name) => {
    if (name === 'index.json') return new Response('', { status: 503 });
    const body = new TransformStream<Uint8Array>();
    send = body.writable.getWriter();
    return new Response(body.readable, { headers: { 'content-length': '2000' } });
  };
  const { place, chip } = await open();
  await press(chip('fr'));
  // 500 of the 2000 bytes named in `content-length` make the 25% expected next. The stream stays
  // open, so the download hangs there while the chips are checked.
  await act(async () => void (await send.write(new Uint8Array(500).fill(32))));
  await vi.waitFor(() => expect(chip('fr')?.textContent).toBe('Français25%'));
  expect(chip('en')?.disabled).toBe(true);
  // Aborting the writer makes the reading side fail with this error, as a lost connection would.
  await act(async () => void (await send.abort(new Error('cut off')).catch(() => {})));
  await vi.waitFor(() => expect(place.textContent).toContain('语言包下载失败：cut off'));
  // No platform call was made, so nothing was saved or switched, and the stored language is still
  // `zh`.
  expect([told, localStorage.getItem('kq:lang')]).toEqual([[], '"zh"']);
});
