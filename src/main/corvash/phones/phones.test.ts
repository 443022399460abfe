import { expect, it } from 'vitest';
import { qualifiedTool } from '../mcp-name/index.ts';
import { APPROVE_KEY, elicitationCard } from '../questions/index.ts';
import { classifyCard } from './classes.ts';
import { kvrPhoneGate, type PhoneCtx } from './gate.ts';

it.each([
  [{ tool: qualifiedTool('app_state') }, 'read'],
  [{ tool: qualifiedTool('app_add_cards') }, 'edit'],
  [{ tool: qualifiedTool('app_delete_nodes') }, 'local'],
  [{ tool: qualifiedTool('app_import_source') }, 'local'],
  [{ tool: 'mcp__other__app_add_cards' }, 'local'],
  [{ tool: 'mcp__notes__search_pages' }, 'read'],
  [{ tool: 'mcp__notes__listItems' }, 'local'],
  [{ tool: 'mcp__x__get_screen' }, 'local'],
  [{ tool: 'bash_kill' }, 'local'],
  [{ tool: 'bash', detail: 'npm test' }, 'run'],
  [{ tool: 'bash', detail: 'rm -rf lib' }, 'local'],
  [{ tool: 'bash', detail: `${'ls '.padEnd(9000)}; touch a` }, 'local'],
  [{ tool: 'bash', detail: ' ' }, 'local'],
  [{ tool: 'write_file', detail: 'docs/Makefile.md' }, 'edit'],
  [{ tool: 'edit_file', detail: 'a/.git/hooks/pre-commit' }, 'local'],
  [{ tool: 'edit_file', detail: '.env.local' }, 'local'],
  [{ tool: 'write_file', detail: 'C:\\p\\deploy.PS1' }, 'local'],
  [{ tool: 'edit_file', detail: 'run.bat' }, 'local'],
  [{ tool: 'edit_file', detail: 'C:\\p\\deploy.ps1. .' }, 'local'],
  [{ tool: 'edit_file', detail: 'p\\.git.\\hooks\\pre-push::$DATA' }, 'local'],
  [{ tool: 'edit_file', detail: 'notes..cmd.md' }, 'edit'],
  [{ tool: 'edit_file', detail: 'a.cmd' }, 'local'],
  [{ tool: 'edit_file', detail: 'notes.md → .github/workflows/ci.yml' }, 'local'],
  [{ tool: 'edit_file', detail: 'Makefile → notes.md' }, 'local'],
  [{ tool: 'edit_file', title: 'Remove the file', detail: 'a.md' }, 'local'],
])('%o is a matter of %s', (card, cls) => {
  expect(classifyCard(card).cls).toBe(cls);
});

const meta = { codex_approval_kind: 'mcp_tool_call', tool_name: 'search_pages', tool_params: {} };
const asked = elicitationCard({ serverName: 'notes', message: '', _meta: meta });
if (asked.kind !== 'tool') throw new Error('A tool call gets a card.');
const codexCard = asked.req;
const labels = codexCard.questions[0]!.options!.map(({ label }) => label);

const cards: Record<number, NonNullable<ReturnType<PhoneCtx['cardOf']>>> = {
  1: { sid: 'hub', tool: 'bash', detail: 'npm test' },
  2: { sid: 'hub', tool: 'bash', detail: 'rm -rf lib' },
  3: { sid: 'hub', tool: 'question' },
  4: { sid: 'own', tool: 'bash', detail: 'rm -rf lib' },
  5: { sid: 'hub', tool: 'question', widening: { 'Trust it': 'computer', 'Go on by itself': 'approve' } },
};
const ctx: PhoneCtx = {
  isKvr: (sid) => sid === 'hub',
  cardOf: (id) => cards[id] ?? null,
  askOf: (_, id) => (id === 'codex' ? codexCard : null),
};
const block = { block: expect.any(String) };
const approve = { need: 'approve', kvrApprove: true };
const answered = (label?: string) => [
  { sid: 'hub', id: 'codex', answers: label === undefined ? null : { [APPROVE_KEY]: label } },
];

it.each([
  ['agent:prompt', ['hub', 'hi'], block],
  ['agent:prompt', ['own', 'hi'], undefined],
  ['agent:abort', ['hub'], undefined],
  ['agent:configure', ['new', { root: '/', harness: { shell: 'x' } }], block],
  ['agent:configure', ['hub', { root: '/' }], block],
  ['agent:configure', ['own', { root: '/', harness: null }], undefined],
  ['agent:approve-result', [1, 'allow'], approve],
  ['agent:approve-result', [2, 'allow'], block],
  ['agent:approve-result', [2, 'deny'], { need: 'operate' }],
  ['agent:approve-result', [1, 'allowAll'], block],
  ['agent:approve-result', [1, true], block],
  ['agent:approve-result', [3, 'allow'], { need: 'operate' }],
  ['agent:approve-result', [4, 'allowAll'], undefined],
  ['agent:approve-result', [5, 'allow', 'Trust it'], block],
  ['agent:approve-result', [5, 'allow', 'Go on by itself'], approve],
  ['agent:approve-result', [5, 'allow', 'Without it'], { need: 'operate' }],
  ['agent:approve-result', [5, 'deny'], { need: 'operate' }],
  ['agent:approve-result', [9, 'allow'], undefined],
  ['corvash:ask-answer', answered(labels[0]), { ...approve, audit: expect.objectContaining({ decision: 'allow' }) }],
  ['corvash:ask-answer', answered(labels[1]), block],
  [
    'corvash:ask-answer',
    answered(labels[2]),
    { need: 'operate', audit: expect.objectContaining({ decision: 'deny' }) },
  ],
  ['corvash:ask-answer', answered(), { need: 'operate', audit: expect.anything() }],
  ['corvash:ask-answer', [{ sid: 'hub', id: 'other', answers: null }], undefined],
  ['corvash:privacyDecide', [{ choice: 'local' }], block],
  ['corvash:privacyDecide', [{ choice: 'send' }], undefined],
])('a phone’s %s with %j', (channel, args, verdict) => {
  expect(kvrPhoneGate(channel, args, ctx)).toEqual(verdict);
});
