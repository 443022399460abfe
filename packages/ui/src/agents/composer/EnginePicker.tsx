/*
 * Lets the user choose which engine answers in a conversation. The list is the built-in engines
 * followed by those registered in `chatPlaces`, and the session itself tells which one is current,
 * so nothing is stored here. A switch may first have to leave the current engine, which can yield
 * another session key to go on with.
 */
import { tx } from '@lumivane/core/i18n';
import { CloudLightning, Feather, Settings } from 'lucide-react';
import { openSettings } from '../../frame/app/index.ts';
import { chooseEngine, useSession } from '../chat/index.ts';
import { type ChatEngine, chatPlaces } from '../chat-places/index.ts';
import { attempt } from './attempt.ts';
import { Dial, DialItem } from './Dial.tsx';

const BUILT_IN: ChatEngine[] = [
  {
    id: 'revazez',
    name: 'Revazez',
    note: () => tx('完整的 agent，带着全部工具'),
    icon: CloudLightning,
    // True for each session, so there is always a current engine and the `!` in `useChatEngine`
    // holds.
    runs: () => true,
    choose: (key) => chooseEngine(key, 'revazez'),
  },
  {
    id: 'lightning',
    name: 'Reruvovid',
    note: () => tx('只发你自己的提示词和勾选的工具'),
    icon: Feather,
    runs: ({ vibeMode }) => vibeMode === 'bare' || vibeMode === 'piBare',
    choose: (key) => chooseEngine(key, 'reruvovid'),
  },
];

/**
 * Read anew at each call, so engines registered later are included.
 */
const engines = () => [...BUILT_IN, ...chatPlaces.engines];

/**
 * The last match wins, so the order matters: a session in the mode "bare" fits both built-in
 * engines and gets the second, and a registered engine that claims it goes before both.
 */
export const useChatEngine = (key: string): ChatEngine =>
  useSession(key, (session) => engines().findLast(({ runs }) => runs(session))!);

export function EnginePicker({ sessionKey }: { sessionKey: string }) {
  const current = useChatEngine(sessionKey);
  const hasBegun = useSession(sessionKey, ({ messages }) => messages.length > 0);
  return (
    <Dial name={tx('引擎')} value={current.name} icon={current.icon}>
      {(close) => (
        <>
          {engines().map(({ id, name, note, icon, choose, leave }) => (
            <DialItem
              key={id}
              icon={icon}
              label={name}
              note={note()}
              aside={hasBegun && leave !== current.leave ? tx('转接') : undefined}
              checked={id === current.id}
              onPick={() => {
                close();
                const leaves = id === current.id ? undefined : current.leave;
                // `choose` gets the key that leaving returned, not the old one. Picking the
                // current engine again leaves nothing and keeps the key.
                void attempt(async () => choose(leaves ? await leaves(sessionKey, name) : sessionKey));
              }}
            />
          ))}
          <hr className="menu-sep" />
          <DialItem
            icon={Settings}
            label={tx('Zarize 设置…')}
            onPick={() => {
              close();
              openSettings('zarize');
            }}
          />
        </>
      )}
    </Dial>
  );
}
