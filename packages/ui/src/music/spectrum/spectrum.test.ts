/*
 * Checks how `spectrumColumns` maps bins to columns, including its edge cases.
 */
import { expect, test } from 'vitest';
import { FLOOR_DB, hzOfPosition, spectrumColumns } from './spectrum.ts';

test('every column shows the strongest frequency in it, or what lies between two', () => {
  const bins = new Float32Array(2049).fill(FLOOR_DB);
  const rate = 48_000;
  // 171 × 48000 / 4096 is about 2004.
  bins[171] = -10; // 2004 Hz
  bins[3] = Number.NaN;
  const columns = spectrumColumns(bins, rate, 4096, 200.9);
  expect(columns).toHaveLength(200);
  const at = columns.indexOf(-10);
  expect(hzOfPosition(at / 200)).toBeLessThanOrEqual(2004);
  expect(hzOfPosition((at + 1) / 200)).toBeGreaterThanOrEqual(2004);
  expect(columns.every(Number.isFinite)).toBe(true);
  // At 16 kHz nothing lies above 8 kHz, so the last column is at the floor though every bin is 0.
  expect(spectrumColumns(bins.fill(0), 16_000, 4096, 50).at(-1)).toBe(FLOOR_DB);
  expect(spectrumColumns(bins, rate, 4096, -3)).toHaveLength(0);
});
