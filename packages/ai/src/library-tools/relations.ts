/*
 * Declares the tools that list the relations between cards, change them, and switch how a map
 * draws them. The listing gives link ids, which `relate` takes back to say which relation an
 * operation means. `relate` carries a list of operations that share one flat shape, and its
 * description explains which fields go with which operation. The default relation names in that
 * description are read from `RELATION_KINDS`, so the text follows that table.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { RELATION_KINDS } from '@lumivane/core/relations';
import { relationText } from '../guard/index.ts';
import { choice, flag, list, number, parameters, text } from '../tool-schema/index.ts';
import { appTool, dotted, inPlace, mapArguments } from './decl.ts';

/**
 * The values that `op` may have. They are also spelled out in the description of `relate` and in
 * several field texts such as "change: the new type", so a new or renamed operation has to be
 * carried into those places.
 */
const OPERATIONS = ['add', 'remove', 'change', 'flip', 'set_stage', 'new_relation_card', 'person'];

/** The labels of the default relation types, as a list for a model. */
export const defaultRelationsText = (): string =>
  [...RELATION_KINDS.values()].map(({ label }) => label()).join(mt('、', ', '));

export const relations = appTool({
  name: 'app_relations',
  label: () => tx('查看卡片的关系'),
  description: () =>
    mt(
      '列出卡片之间的关系（脑图的上下级之外的连线），每条带一个 link 编号，还有集合里的关系卡片。默认列出一张脑图或一个集合里的全部；传 card 就只列这张卡片的。',
      "List the relations between cards (the lines apart from a map's tree), each with a link id, and the relation cards of the collection. By default all of a map or collection; with card, only those of that card.",
    ),
  parameters: () =>
    parameters({}, { ...mapArguments(), card: text(mt('卡片 id 或完整的标题', 'Card id or whole title')) }),
  detail: ({ card, set, map }) => dotted(card, set, map),
});

/**
 * One shape serves every operation, so only `op` is required: `add` needs `from`, `to` and `type`,
 * while `person` needs `card`. Which fields belong together is told in words alone, and whatever
 * runs the operations has to check it.
 */
const operation = () =>
  parameters(
    { op: choice(OPERATIONS, mt('做什么', 'What to do')) },
    {
      from: text(mt('卡片 id 或完整的标题', 'Card id or whole title')),
      to: text(mt('另一张卡片', 'The other card')),
      type: text(mt('默认关系的名字，或关系卡片的标题', 'A default relation, or the title of a relation card')),
      link: text(mt('app_relations 给的编号，如 link:abc#1', 'An id from app_relations, such as link:abc#1')),
      new_type: text(mt('change：新的种类', 'change: the new type')),
      stage: text(
        mt(
          '关系成立的阶段，如“第一幕”；set_stage 传空就是去掉',
          'When the relation holds, such as "Act 1"; empty in set_stage removes it',
        ),
      ),
      as_relation: flag(
        mt('把种类指的那张普通卡片变成关系卡片', 'Turn the regular card that the type names into a relation card'),
      ),
      title: text(
        mt('new_relation_card：关系的名字，如“前提”', 'new_relation_card: name of the relation, such as "premise"'),
      ),
      note: text(mt('new_relation_card：对它的说明', 'new_relation_card: what it means')),
      card: text(mt('person：代表这个人的卡片', 'person: the card that stands for the person')),
      gender: text('person: m, f'),
      born: number(mt('person：出生年份', 'person: year of birth')),
    },
  );

/**
 * The description is rebuilt at each call, so the default relations are listed with the labels of
 * that moment. The promise that one wrong operation stops them all binds the code that runs the
 * list.
 */
export const relate = appTool({
  name: 'app_relate',
  label: () => tx('修改卡片的关系'),
  description: () =>
    mt(
      `修改卡片之间的关系。一条关系读作“to 是 from 的 type”，反方向会自动得出，不要再连一次。默认关系：${defaultRelationsText()}；别的关系要有一张关系卡片。所有操作合成一步，有一个不对就都不做。
- add：from、to、type，可带 stage。
- remove、change（new_type）、flip（对调两端）、set_stage（stage）：用 link，或者 from 和 to（有好几条时加 type）指明哪一条。
- new_relation_card：title，可带 note；同时给 from 和 to 就顺便连上。
- person：card，加 gender 或 born，用来推出亲属称谓。`,
      `Change the relations between cards. A relation reads "to is the type of from"; the other direction follows by itself, so never add it too. Default relations: ${defaultRelationsText()}; any other needs a relation card. All operations make one step, and if one is wrong none is done.
- add: from, to, type, optionally stage.
- remove, change (new_type), flip (swap the ends), set_stage (stage): name the relation by link, or by from and to (with type when they have several).
- new_relation_card: title, optionally note; with from and to it also joins them.
- person: card with gender or born, from which kinship terms are worked out.`,
    ),
  parameters: () => parameters({ ops: list(operation(), mt('按顺序执行', 'Done in order')) }, mapArguments()),
  // `relationText` gets the whole arguments, operations included, whereas `detail` below shows no
  // more than the collection and the map.
  write: (args) => inPlace(relationText(args), args),
  detail: ({ set, map }) => dotted(set, map),
});

export const relationView = appTool({
  name: 'app_relation_view',
  label: () => tx('切换关系视图'),
  description: () =>
    mt(
      '让一张脑图显示成关系视图（画出卡片之间的关系），或者回到树状。这个设置存在脑图里，不改卡片。',
      'Have a map shown as the relation view, which draws the relations between its cards, or as a tree again. The setting is stored with the map and changes no card.',
    ),
  // The wanted state is given outright and not toggled, so repeating a call with `on: true` asks
  // for the same view again. `on: false` asks for the tree.
  parameters: () => parameters({ on: flag(mt('true 是关系视图', 'true for the relation view')) }, mapArguments()),
  detail: ({ set, map }) => dotted(set, map),
});
