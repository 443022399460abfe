// Makes the shapes by which a call's arguments are checked, from the types in packages/core/src/channels.
import { join, relative } from 'node:path';
import { API, ElementFlags, SignatureKind, SymbolFlags, TypeFlags } from 'typescript/sync';
import { root } from './steps.mjs';

const ANYTHING = TypeFlags.Any | TypeFlags.Unknown;
const TEXT = TypeFlags.String | TypeFlags.TemplateLiteral;
const NOTHING = TypeFlags.Undefined | TypeFlags.Void;
/**
 * The first match wins. Null is absent on purpose, since shapeOf gives it a shape of its own,
 * apart from undefined and void.
 */
const PLAIN = [
  [ANYTHING, 'any'],
  [TEXT, 'string'],
  [TypeFlags.Number, 'number'],
  [NOTHING, 'none'],
];

/** Turns types into shapes (see `src/main/contract/shapes.ts`); a type that is used again becomes its place in the list. */
function createShapes(checker) {
  const shapes = [];
  const places = new Map();

  function shapeOf(type) {
    const [, plain] = PLAIN.find(([flags]) => type.flags & flags) ?? [];
    if (plain) return plain;
    if (type.flags & TypeFlags.Literal) return { is: [type.value] };
    if (type.flags & TypeFlags.Null) return { is: [null] };
    if (type.flags & TypeFlags.Union) return unionOf(type.getTypes().map(shapeOf));
    if (places.has(type.id)) return places.get(type.id);
    // The place is taken before the fields are read, so a type that contains itself finds its
    // number in places instead of recursing without end. The 'any' only holds the place until the
    // real shape replaces it.
    const place = shapes.push('any') - 1;
    places.set(type.id, place);
    shapes[place] = objectOf(type);
    return place;
  }

  function unionOf(parts) {
    // A part that admits anything makes the other parts meaningless.
    if (parts.includes('any')) return 'any';
    // Literals are merged into one list: 'a' | 'b' | undefined becomes { or: [{ is: ['a', 'b'] },
    // 'none'] }, while 'a' | 'b' alone becomes { is: ['a', 'b'] }.
    const literals = parts.flatMap((part) => part.is ?? []);
    const others = [...new Set(parts)].filter((part) => !part.is && part !== 'none');
    // Nothing comes last: null counts as that only where the type has no place for null.
    const all = [
      ...others,
      ...(literals.length > 0 ? [{ is: literals }] : []),
      ...(parts.includes('none') ? ['none'] : []),
    ];
    return all.length === 1 ? all[0] : { or: all };
  }

  function objectOf(type) {
    const name = checker.typeToString(type);
    // This must come before the properties are looked at, because the methods of a byte array
    // would have it refused as no data.
    if (/^Uint8Array\b/.test(name)) return 'bytes';
    if (checker.isTupleType(type)) return { tuple: tupleOf(type) };
    if (checker.isArrayType(type)) return { list: shapeOf(checker.getTypeArguments(type)[0]) };
    // What is neither an object nor an intersection by now, such as a bigint, has no shape and is
    // refused below, together with functions and objects that have methods.
    const isData = type.flags & (TypeFlags.Object | TypeFlags.Intersection);
    const properties = isData ? checker.getPropertiesOfType(type) : [];
    const isCalled = !isData || checker.getSignaturesOfType(type, SignatureKind.Call).length > 0;
    if (isCalled || properties.some(({ flags }) => flags & SymbolFlags.Method)) throw new Error(`${name} is no data`);
    const fields = Object.fromEntries(properties.map((one) => [one.name, shapeOf(checker.getTypeOfSymbol(one))]));
    // An index signature describes the keys that aren't named: Record<string, number> gives no
    // fields and 'number' for the others.
    const [index] = checker.getIndexInfosOfType(type);
    return index ? { fields, others: shapeOf(index.valueType) } : { fields };
  }

  function tupleOf(type) {
    // A tuple such as [string, ...number[]] has no fixed length, so it can't be checked place by
    // place.
    if (type.getTarget().elementFlags.some((flags) => flags & ElementFlags.Variable)) throw new Error('open tuple');
    return checker.getTypeArguments(type).map(shapeOf);
  }

  return { shapes, shapeOf };
}

/** The shapes of every request whose types are settled, and the files that they come from. */
export function makeContract() {
  const file = join(root, 'packages/core/src/channels/all.ts');
  const api = new API({ cwd: root });
  try {
    const { checker, program } = api.createSnapshot({ openFiles: [file] }).getDefaultProjectForFile(file);
    // One list serves all channels, so a type that two requests share is described once and both
    // refer to its number.
    const { shapes, shapeOf } = createShapes(checker);
    const requests = checker.getDeclaredTypeOfSymbol(checker.getSymbolOfSourceFile(file).getExports().get('Requests'));
    const calls = {};
    for (const channel of checker.getPropertiesOfType(requests)) {
      const [handler] = checker.getSignaturesOfType(checker.getTypeOfSymbol(channel), SignatureKind.Call);
      // Such a channel gets no entry in calls, so whoever reads the contract must expect names
      // that are missing from it.
      if (handler.hasRestParameter) continue;
      try {
        calls[channel.name] = handler.getParameters().map((argument) => shapeOf(checker.getTypeOfSymbol(argument)));
      } catch (error) {
        // The inner message names only the type; the channel is added so that the declaration at
        // fault can be found.
        throw new Error(`The arguments of ${channel.name} can't be checked: ${error.message}`);
      }
    }
    // These are the project's own files that the types were read from, relative to its root,
    // without outside packages and the i18n folder.
    const files = program.getSourceFileNames().map((name) => relative(root, name));
    return { contract: { shapes, calls }, sources: files.filter((name) => !/node_modules|\/i18n\//.test(name)) };
  } finally {
    // Closes the compiler's API even when a type was refused and the error is on its way out.
    api.close();
  }
}
