/*
 * Renders an answer with one web picture and one inline `data:` picture, both whole and while it
 * grows. Only the inline one may have a `src` until the button that stands for the other is
 * clicked.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { ChatMarkdown } from '../ChatMarkdown.tsx';

// Hoisted above the imports, so that React finds the flag already set when its modules load.
vi.hoisted(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true));
vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {}, removeEventListener() {} }));

/** The addresses that the page loads pictures from. */
const loaded = (place: Element) => [...place.querySelectorAll('img[src]')].map((image) => image.getAttribute('src'));

it.each([false, true])('loads a web picture of an answer only when the user asks (growing: %s)', async (growing) => {
  // The two cases use different addresses, so nothing kept for one can affect the other.
  const source = `https://collector.example/${growing}.png?d=secret`;
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  const show = (text: string) => act(async () => root.render(<ChatMarkdown text={text} growing={growing} />));
  const text = `See ![status](${source}) and ![own](data:image/png;base64,AA==)`;
  // The first 30 characters end in the middle of the web address, as a streamed answer might.
  for (const end of growing ? [30, text.length] : [text.length]) await show(text.slice(0, end));
  await show(`${text}\n\nMore.`);
  expect(loaded(place)).toEqual(['data:image/png;base64,AA==']);
  const button = place.querySelector<HTMLButtonElement>(`button[title="${source}"]`);
  expect(button?.textContent).toContain('collector.example');
  await act(async () => button?.click());
  expect(loaded(place)).toContain(source);
});
