/*
 * Covers how the driver's display is chosen among Windows' displays, how it is found again in
 * another program's list, and how script output is read. Small builders make sources and screens
 * that belong together through the number in their device name. The tables then vary position,
 * flags and monitor, one rule to a row.
 */
import type { AdDisplay } from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { parsePnp } from './devices.ts';
import { matchDisplay, parseDisplays, pickVddScreen, type WinScreen } from './layout.ts';

/**
 * All displays start at y 0, so x and width alone decide whether two of them overlap.
 */
const rect = (x: number, width: number, height: number): Rect => ({ x, y: 0, width, height });
const named = (number: number) => `\\\\.\\DISPLAY${number}`;
const screen = (number: number, x: number, width = 1920, primary = false): WinScreen => ({
  ...{ name: named(number), bounds: rect(x, width, 1080), primary },
});
/**
 * The monitor's id is what marks a source as the driver's, as the card's text and id match
 * nothing. Flags 1 means attached, and 9 adds the mirroring bit, 8.
 */
const source = (number: number, flags = 1, monitor = 'MONITOR\\MTT1337') => ({
  ...{ name: named(number), string: 'Karte', id: 'ROOT\\DISPLAY', flags },
  monitors: monitor ? [{ name: '', string: '', id: monitor, flags: 0 }] : [],
});

// In the first row, 12 is primary and sorts last, and 7 beats 10 because numbers are compared, not
// text. In the last row, a screen at 1919 shares one pixel column with the one that covers 0 to
// 1919.
it.each([
  [
    'the one with the lowest number that nobody works at',
    [source(12), source(10), source(7), source(1, 1, 'GSM')],
    [screen(12, 0, 1920, true), screen(10, 1920), screen(7, 3840, 2560), screen(1, -2560, 2560)],
    { screen: screen(7, 3840, 2560) },
  ],
  ['the only one there is', [source(5)], [screen(5, 0, 1920, true)], { screen: screen(5, 0, 1920, true) }],
  ['none of a mirroring driver', [source(5, 9)], [screen(5, 0)], { problem: 'none' }],
  ['none of another maker', [source(1, 5, 'GSM')], [screen(1, 0)], { problem: 'none' }],
  [
    'none that lies on another',
    [source(5), source(1, 5, 'GSM')],
    [screen(5, 1919), screen(1, 0)],
    { problem: 'mirrored' },
  ],
])('takes of the displays %s', (_, sources, screens, picked) => {
  expect(pickVddScreen({ dpi: true, sources, screens })).toEqual(picked);
});

const main: AdDisplay = { id: '1', bounds: rect(0, 2560, 1440), scale: 1.5, is_primary: true };
const there = (x: number, width: number, height: number, id = '2'): AdDisplay => ({
  id,
  bounds: rect(x, width, height),
  scale: 1,
});

// The screen looked for is DISPLAY5 at 3840, 1920 by 1080. The name wins even with bounds of 1 by
// 1. In the scaled row, the main display's 1.5 turns 2560, 1280 and 720 into 3840, 1920 and 1080.
// Twins at the same place leave no single answer.
it.each([
  ['by its name', [main, there(0, 1, 1, 'display5')], 'display5'],
  ['by its place, rounded', [main, there(3840.4, 1920, 1080.6)], '2'],
  ['by its place in the scale of the main one', [main, there(2560, 1280, 720)], '2'],
  ['not among twins', [there(3840, 1920, 1080), there(3840, 1920, 1080, '3')], undefined],
  ['not elsewhere', [main, there(0, 1920, 1080)], undefined],
])('finds a display in another program’s list %s', (_, list, id) => {
  expect(matchDisplay(screen(5, 3840), list)?.id).toBe(id);
});

// A lone object is read as a list of one and a lone hardware id likewise, while missing fields get
// empty values. Entries that are not records, such as the 7, are dropped, but a layout that is no
// record at all throws.
it('reads what scripts print, however it is filled', () => {
  const [device] = parsePnp('\ufeff{"name":"X","hw":"Root\\\\MttVDD","code":null}');
  expect(device).toEqual({ name: 'X', id: '', status: '', present: null, problem: '', code: 0, hw: ['Root\\MttVDD'] });
  expect([parsePnp('\ufeff[]\r\n'), parsePnp(' \n')]).toEqual([[], []]);
  expect(() => parsePnp('Get-PnpDevice : no')).toThrow('JSON');
  const [bare] = parseDisplays('{"sources":[{"name":"A"},7],"screens":{}}').sources;
  expect(bare).toEqual({ name: 'A', string: '', id: '', flags: 0, monitors: [] });
  expect(() => parseDisplays('[]')).toThrow('读不懂');
});
