/*
 * Checks that `toolCall` leaves out a detail equal to the tool's own label, and passes on one that
 * differs, such as the recipient of a mail.
 */
import type { BotToolEntry } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { toolCall } from './lines.ts';

const entry = (name: string, detail: string): BotToolEntry => ({ id: '1', name, status: 'ok', detail });

it("a connector's call names its tool once, and keeps a detail that says more", () => {
  expect(toolCall(entry('mcp__mail__get_email', 'mail · get_email'))).not.toHaveProperty('detail');
  expect(toolCall(entry('mcp__mail__send_email', 'lena@garden.example')).detail).toBe('lena@garden.example');
});
