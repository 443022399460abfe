import { isRecord } from '@lumivane/core/formats';
import { create } from 'zustand';
import { isPhoneShell, mayDo } from '../../../frame/app/index.ts';
import { preference } from '../../../kit/preferences/index.ts';
import { MARKER_COLORS, normalizeColor, PEN_COLORS } from './palette.ts';

const TOOLS = ['pen', 'marker', 'eraser', 'lasso', 'text'] as const;
export type InkTool = (typeof TOOLS)[number];

/** Sizes are in document units. */
export interface InkSettings {
  tool: InkTool;
  penColor: string;
  markerColor: string;
  penColors: string[];
  markerColors: string[];
  colorsV: number;
  penSize: number;
  markerSize: number;
  eraserSize: number;
  /** Whether a finger draws; else it scrolls. */
  finger: boolean;
  /** Whether the eraser takes whole strokes or only what it passes over. */
  eraserMode: 'stroke' | 'partial';
}

export interface InkState extends InkSettings {
  /** Handwriting is on. */
  active: boolean;
  prevTool: InkTool;
}

const DEFAULTS: InkSettings = {
  tool: 'pen',
  penColor: 'c:black',
  markerColor: 'c:yellow',
  penColors: PEN_COLORS,
  markerColors: MARKER_COLORS,
  colorsV: 2,
  penSize: 0.004,
  markerSize: 0.02,
  eraserSize: 0.02,
  finger: false,
  eraserMode: 'stroke',
};

const stored = preference<Record<string, unknown>>('ink', {}, (value) => (isRecord(value) ? value : undefined));

export function loadInkSettings(found = stored.get()): InkSettings {
  const usable = Object.entries(DEFAULTS).map(([key, initial]) => {
    const value = found[key];
    return [key, typeof value === typeof initial && (typeof value !== 'number' || value > 0) ? value : initial];
  });
  const settings = Object.fromEntries(usable) as InkSettings;
  const row = (colors: unknown, defaults: string[]) => {
    const own = Array.isArray(colors) ? colors.filter((color) => typeof color === 'string') : defaults;
    return [...new Set([...(found.colorsV === 2 ? [] : defaults), ...own.map(normalizeColor)])];
  };
  return {
    ...settings,
    tool: TOOLS.includes(settings.tool) && settings.tool !== 'text' ? settings.tool : 'pen',
    penColor: normalizeColor(settings.penColor),
    markerColor: normalizeColor(settings.markerColor),
    penColors: row(settings.penColors, PEN_COLORS),
    markerColors: row(settings.markerColors, MARKER_COLORS),
    colorsV: 2,
  };
}

/** The handwriting tools of this window. */
export const useInkStore = create<InkState>()(() => ({ ...loadInkSettings(), active: false, prevTool: 'pen' }));

/** Changes settings and remembers them. */
export function setInk(change: Partial<InkState>): void {
  useInkStore.setState(change);
  const { active: _, prevTool: __, ...settings } = useInkStore.getState();
  stored.set(settings);
}

/** Whether it is settled who writes on this phone. Until then a finger does, since there may be no pen. */
const fingerSettled = preference('ink-finger-settled', false);
const isOpen = () => isPhoneShell() && !fingerSettled.get();

/** On a device that may only look nothing is written, so that a finger scrolls there in any case. */
export function setInkActive(wanted: boolean): void {
  const active = wanted && mayDo('operate');
  useInkStore.setState({ active, ...(active && isOpen() && { finger: true }) });
}

export function letFingerWrite(finger: boolean): void {
  fingerSettled.set(true);
  setInk({ finger });
}

/** From its first pen on, a phone leaves fingers to scrolling. */
export const penUsed = (): void => void (isOpen() && letFingerWrite(false));

export function chooseTool(tool: InkTool, active = true): void {
  const { tool: current, prevTool } = useInkStore.getState();
  setInk({ tool, prevTool: tool === current ? prevTool : current });
  setInkActive(active);
}

const drawingTool = (tool: InkTool): InkTool => (tool === 'text' ? 'pen' : tool);

/** The tool that a pen uses: while text boxes are being placed it goes on with the tool before. */
export const toolInEffect = ({ tool, prevTool }: InkState): InkTool => (tool === 'text' ? drawingTool(prevTool) : tool);

export const sizeOf = (state: InkState, tool: InkTool): number =>
  tool === 'marker' ? state.markerSize : tool === 'eraser' ? state.eraserSize : state.penSize;

let heldOver: InkTool | undefined;

/** What the button or double tap of a hardware pencil asks for. */
export function pencilAction(action: unknown): void {
  const state = useInkStore.getState();
  if (action === 'previous') chooseTool(drawingTool(state.prevTool));
  else if (action === 'hold-eraser' && !(state.tool === 'eraser' && state.active)) {
    heldOver = state.active ? state.tool : toolInEffect(state);
    chooseTool('eraser');
  } else if (action === 'release-eraser') {
    if (heldOver && state.tool === 'eraser') chooseTool(heldOver, state.active);
    heldOver = undefined;
  }
}
