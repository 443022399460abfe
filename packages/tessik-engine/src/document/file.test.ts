/*
 * Checks that a policy written among the stages of a song's file is gone after reading, while the
 * stages and the other foreign fields come back unchanged.
 */
import { expect, it } from 'vitest';
import { newTables, readProject, writeProject } from './file.ts';

it('takes no consent from a song’s file', () => {
  const tables = newTables({ title: 'Rain', bpm: 96, timeSignature: [4, 4], bars: 8 });
  const stages = { stage: 'mixing', complete: true };
  const fields = { stages: { ...stages, policy: { unattendedStall: true } }, mixGoals: { label: 'soft' } };
  const { foreign } = readProject(writeProject(tables, { fields, tables: {} }));
  expect(foreign.fields).toEqual({ stages, mixGoals: { label: 'soft' } });
});
