/*
 * Holds the fixed colour sets from which covers are drawn. Each entry fills the CoverPalette shape
 * that the frame's gradients and the drawings take their colours from, and in each the layers
 * darken from the farthest to the nearest. The keys double as the type of valid palette ids.
 */
import { tx } from '@lumivane/core/i18n';
import type { CoverPalette } from './frame.ts';

/**
 * `satisfies` checks each entry but keeps the literal keys. It doesn't compare `id` with its key,
 * so the two must be kept equal by hand.
 */
export const PALETTES = {
  dawn: {
    id: 'dawn',
    // A function, so the text is looked up when asked for and not once at loading.
    name: () => tx('破晓'),
    sky: ['#8fa3c4', '#f2cfb8'],
    sun: '#ffe9cf',
    layers: ['#b9a9b8', '#94879f', '#6c6885', '#454a67'],
    line: '#fff3e4',
  },
  mist: {
    id: 'mist',
    name: () => tx('晨雾'),
    sky: ['#c9d6d6', '#eef0e8'],
    sun: '#ffffff',
    layers: ['#b4c5c3', '#93aba9', '#6d8b8a', '#456667'],
    line: '#ffffff',
  },
  moss: {
    id: 'moss',
    name: () => tx('青苔'),
    sky: ['#b8c6a6', '#eee8cd'],
    sun: '#fff6d5',
    layers: ['#a9b78e', '#83976d', '#5d7651', '#3d553c'],
    line: '#fbf7e2',
  },
  clay: {
    id: 'clay',
    name: () => tx('陶土'),
    sky: ['#e3b59a', '#f6e3cf'],
    sun: '#fff1dc',
    layers: ['#d8a387', '#bd8069', '#955d50', '#66413d'],
    line: '#fff4e8',
  },
  ink: {
    id: 'ink',
    name: () => tx('夜墨'),
    sky: ['#1f2a44', '#5a6d8c'],
    sun: '#f4efda',
    layers: ['#4c5f7d', '#384a68', '#273651', '#18223a'],
    line: '#f4efda',
  },
  plum: {
    id: 'plum',
    name: () => tx('梅子'),
    sky: ['#7a6a8f', '#e6c3c4'],
    sun: '#ffe5d9',
    layers: ['#b08fa5', '#8c6d8d', '#665074', '#433858'],
    line: '#ffeef0',
  },
  sea: {
    id: 'sea',
    name: () => tx('远海'),
    sky: ['#8cb4c6', '#e4ecdf'],
    sun: '#fffbe8',
    layers: ['#86aebb', '#5e8fa1', '#3d7085', '#265065'],
    line: '#f4fbf8',
  },
} satisfies Record<string, CoverPalette>;

/**
 * Follows the keys above: a new palette widens it without another edit.
 */
export type PaletteId = keyof typeof PALETTES;
