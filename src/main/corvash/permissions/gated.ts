import type { PermCall, PermCard } from '@lumivane/ai/guard';

export interface Gated {
  call: PermCall;
  card: PermCard;
}

export const gated = (tool: string, input: PermCall['input'], title: string, detail: string): Gated => ({
  call: { tool, input },
  card: { tool, title, detail },
});

export const asText = (value: unknown): string => (typeof value === 'string' ? value : '');

export const clip = (text: string, most: number): string => (text.length > most ? `${text.slice(0, most)}…` : text);
