import { stage } from './stage.ts';

/** The browser's own steps, which its keys take. */
const FACTORS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

function nextFactor(factor: number, step: -1 | 0 | 1): number {
  // What the browser tells is not exact.
  const slack = 0.005;
  if (step === 0) return 1;
  if (step > 0) return FACTORS.find((next) => next > factor + slack) ?? factor;
  return FACTORS.findLast((next) => next < factor - slack) ?? factor;
}

/** Shows the page of this window of the browser one step larger or smaller, or with 0 in its actual size. */
export async function zoomWindow(browserId: number, step: -1 | 0 | 1): Promise<void> {
  const { helper } = await stage;
  const tab = `chrome.tabs.query({ windowId: ${browserId} }).then(([tab]) => tab.id)`;
  const factor = await helper.evaluate(`${tab}.then((id) => chrome.tabs.getZoom(id))`);
  const next = nextFactor(Number(factor), step);
  await helper.evaluate(`${tab}.then((id) => chrome.tabs.setZoom(id, ${next}))`);
}
