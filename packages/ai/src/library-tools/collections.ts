/*
 * Declares the tools for collections and maps as a whole, and for stepping back and forth through
 * the library's history. The tools that create something are meant to be followed by
 * `app_add_cards`, and their descriptions tell the model what it can fill at once. `write` builds
 * the approval title from unchecked arguments, so a missing name leaves an empty place in the
 * title and does not throw.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { choice, flag, parameters, text } from '../tool-schema/index.ts';
import { appTool, dotted, inPlace, mapArguments, said, setArgument } from './decl.ts';

export const createSet = appTool({
  name: 'app_create_set',
  label: () => tx('新建集合'),
  description: () =>
    mt(
      '在书库里新建一个集合。它自带一张只有根卡片的脑图，可以直接用 app_add_cards 往里加卡片，不必再建脑图。',
      'Create a collection in the library. It comes with one map that holds only a root card, so app_add_cards can fill it at once; no further map is needed.',
    ),
  parameters: () =>
    parameters(
      { name: text(mt('集合的名字', 'Name of the collection')) },
      {
        open: flag(
          mt(
            '建好后切到它（会离开对话的界面），默认不切',
            'Switch the window to it, away from the conversation; false by default',
          ),
        ),
      },
    ),
  // Goes without `inPlace`, since a new collection does not lie inside another.
  write: ({ name }) => tx('新建集合「{name}」', { name: said(name) }),
  detail: ({ name }) => said(name),
});

export const createMap = appTool({
  name: 'app_create_map',
  label: () => tx('新建脑图'),
  description: () =>
    mt(
      '在集合里再建一张脑图，根卡片和它同名。返回脑图的键和根节点，给 app_add_cards 用。',
      'Create a further map in a collection, with a root card of the same title. Answers with the map key and root node for app_add_cards.',
    ),
  // Offers `set` but not the full `mapArguments`, as there is no existing map to point to.
  parameters: () => parameters({ title: text(mt('脑图的标题', 'Title of the map')) }, { set: setArgument() }),
  write: (args) => inPlace(tx('新建脑图「{title}」', { title: said(args.title) }), args),
  detail: ({ title, set }) => dotted(title, set),
});

export const rename = appTool({
  name: 'app_rename',
  label: () => tx('给集合或脑图改名'),
  description: () =>
    mt(
      '给集合或脑图改名，id 不变。原文用 app_rename_source，卡片的标题用 app_update_card。',
      'Rename a collection or a map; ids stay the same. For a source use app_rename_source, for the title of a card app_update_card.',
    ),
  parameters: () =>
    parameters(
      {
        target: choice(
          ['set', 'map'],
          mt(
            '改的是 set 指定的集合，还是 map 指定的脑图',
            'Whether to rename the collection given by set or the map given by map',
          ),
        ),
        name: text(mt('新名字', 'The new name')),
      },
      mapArguments(),
    ),
  // Anything but `map` gets the collection's title, also a missing or misspelt target. `inPlace`
  // adds what `set` and `map` name, so with set `A` and name `B` the user sees the present name
  // beside the new one.
  write: (args) => {
    const name = said(args.name);
    return inPlace(
      args.target === 'map' ? tx('把脑图改名为「{name}」', { name }) : tx('把集合改名为「{name}」', { name }),
      args,
    );
  },
  detail: ({ name }) => said(name),
});

export const undo = appTool({
  name: 'app_undo',
  label: () => tx('撤销书库的上一步'),
  description: () =>
    mt(
      '撤销这个窗口对书库的上一步修改。每次修改书库的工具调用是一步，用户自己的修改也在同一份记录里，所以只用来收回你刚做的事，或者在用户要求时用。给摘过卡片的原文改名或换文件夹之后，更早的卡片修改就不能撤销了。不影响项目里的文件。',
      "Undo this window's last change of the library. Each call of a changing tool is one step, and the user's own edits are in the same history, so use it only to take back what you have just done, or when asked. Once a source that has cards is renamed or changes folder, earlier changes of cards can no longer be undone. It does not touch project files.",
    ),
  parameters: () =>
    parameters(
      {},
      { user_edit: flag(mt('用户明确要求撤销他自己做的那一步', 'The user has asked to undo a step of their own')) },
    ),
  // Needs a real `true`: the string "true" gets the ordinary title, which does not speak of the
  // user's own step.
  write: ({ user_edit }) => (user_edit === true ? tx('撤销你自己对书库做的上一步') : tx('撤销书库的上一步')),
});

export const redo = appTool({
  name: 'app_redo',
  label: () => tx('重做书库的上一步'),
  description: () => mt('重做刚撤销的那一步书库修改。', 'Redo the change of the library that was last undone.'),
  parameters: () => parameters({}),
  // Takes no arguments, so the title is fixed and there is no `detail`.
  write: () => tx('重做书库的上一步'),
});
