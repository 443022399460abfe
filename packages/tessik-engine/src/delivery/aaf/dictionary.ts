/*
 * Describes the AAF format and the effects in use, so that the file explains itself to its reader.
 * The tables of classes and types are turned into definition objects for the meta dictionary, with
 * names replaced by ids. The second dictionary defines the effects, their parameters and the kinds
 * of data, using the same ids that are exported for building the song. An id used in a song but
 * not defined here would lead nowhere.
 */
import { CLASSES, TYPES } from './model.ts';
import { type AafObject, object } from './objects.ts';

/** What a track holds. */
export const SOUND = '01030202-0200-0000-060e-2b3404010101';
export const TIMECODE = '01030201-0100-0000-060e-2b3404010101';

export const LINEAR = '5b6c85a4-0ede-11d3-80a9-006008143e6f';
export const AAF_CONTAINER = '4313b571-d8ba-11d2-809b-006008143e6f';

/**
 * Ids of the parameters, each taken by one of the effects below: level by the dissolve, amplitude
 * by the gain, pan by the panning.
 */
export const LEVEL = 'e4962320-2267-11d3-8a4c-0050040ef7d2';
export const AMPLITUDE = 'e4962321-2267-11d3-8a4c-0050040ef7d2';
export const PAN = 'e4962322-2267-11d3-8a4c-0050040ef7d2';

/**
 * Ids of the effects themselves. Readers recognise an effect by its id, so these must not change.
 */
export const DISSOLVE = '0c3bea41-fc05-11d2-8a29-0050040ef7d2';
export const GAIN = '9d2ea894-0968-11d3-8a38-0050040ef7d2';
export const PANNING = '9d2ea893-0968-11d3-8a38-0050040ef7d2';
export const COMBINER = '6b46dd7a-132d-4856-ab21-8b751d8462ec';

/**
 * A name that the table lacks throws here, so a misspelt reference stops the export instead of
 * reaching the file.
 */
const idOfType = (name: string) => TYPES[name][0];
const idOfClass = (name: string) => CLASSES[name][0];

/** What the entries of a type's description are, by its kind. */
function typeDefinition(name: string): AafObject {
  // What `of` and `more` hold depends on the kind: for an integer its size and sign, for an array
  // its element type and count, for a record its members with their types.
  const [id, kind, of, more] = TYPES[name];
  const named = { Identification: id, Name: name };
  // A function, because `of` names a type in some kinds only; looking up an integer's size as a
  // type would throw.
  const element = () => ({ ElementType: idOfType(of as string) });
  const members = Object.entries((of ?? {}) as Record<string, string>);
  const values = Object.entries((more ?? {}) as Record<string, number>);
  // Names go into one text with zeros between them. Their order must match that of the values or
  // member types beside them, as readers pair them by position.
  const namesOf = (entries: [string, unknown][]) => entries.map(([entry]) => entry).join('\0');
  const type = (suffix: string, fields: AafObject['fields'] = {}) =>
    object(`TypeDefinition${suffix}`, { ...fields, ...named });
  switch (kind) {
    case 'int':
      return type('Integer', { Size: of as number, IsSigned: more as number });
    case 'strong':
      return type('StrongObjectReference', { ReferencedType: idOfClass(of as string) });
    case 'weak':
      return type('WeakObjectReference', { ReferencedType: idOfClass(of as string), TargetSet: more as string[] });
    // The names and numbers stand in `more`, while `of` is the integer type that stores them.
    case 'enum':
      return type('Enumeration', {
        ...element(),
        ElementNames: namesOf(values),
        ElementValues: values.map(([, value]) => value),
      });
    case 'array':
      return type('FixedArray', { ...element(), ElementCount: more as number });
    case 'list':
      return type('VariableArray', element());
    case 'set':
      return type('Set', element());
    case 'string':
      return type('String', element());
    case 'record':
      return type('Record', {
        MemberTypes: members.map(([, member]) => idOfType(member)),
        MemberNames: namesOf(members),
      });
    case 'rename':
      return type('Rename', { RenamedType: idOfType(of as string) });
    // Here `of` itself maps the names to their values, and no element type is given.
    case 'names':
      return type('ExtendibleEnumeration', {
        ElementNames: namesOf(members),
        ElementValues: members.map(([, value]) => value),
      });
    default:
      // Kinds without details take their class from their own name: 'opaque' would give
      // `TypeDefinitionOpaque`.
      return type(kind.charAt(0).toUpperCase() + kind.slice(1));
  }
}

function classDefinition(name: string): AafObject {
  // Turns one row of the class table into its definition. Parent and property types are named in
  // the table and become ids here, so both must have rows of their own.
  const [id, parent, concrete, properties] = CLASSES[name];
  // The flags are letters in one text: 'o' marks a property that may be missing, 'u' the one that
  // identifies its object. The latter is written only where it holds, whereas `IsOptional` is
  // stated for each property.
  const definitions = Object.entries(properties).map(([property, [number, propertyId, type, flags]]) =>
    object('PropertyDefinition', {
      Type: idOfType(type),
      IsOptional: flags.includes('o'),
      LocalIdentification: number,
      ...(flags.includes('u') && { IsUniqueIdentifier: true }),
      Identification: propertyId,
      Name: property,
    }),
  );
  return object('ClassDefinition', {
    // One without a parent names itself.
    ParentClass: idOfClass(parent ?? name),
    ...(definitions.length > 0 && { Properties: definitions }),
    IsConcrete: concrete,
    Identification: id,
    Name: name,
  });
}

/** The classes and types themselves: readers take nothing for granted. */
export const metaDictionary = (): AafObject =>
  object('MetaDictionary', {
    ClassDefinitions: Object.keys(CLASSES).map(classDefinition),
    TypeDefinitions: Object.keys(TYPES).map(typeDefinition),
  });

const definition = (is: string, id: string, name: string, fields: AafObject['fields'] = {}) =>
  object(is, { ...fields, Identification: id, Name: name, Description: '' });

/**
 * The number of inputs is what a segment with this effect has to supply: two for the dissolve, one
 * for gain and pan. For the combiner, -1 means that the number is open. It also has no parameter,
 * so that field is left out.
 */
const operation = (id: string, name: string, inputs: number, parameter?: string) =>
  definition('OperationDefinition', id, name, {
    DataDefinition: SOUND,
    IsTimeWarp: false,
    OperationCategory: 'OperationCategory_Effect',
    NumberInputs: inputs,
    Bypass: 0,
    ...(parameter && { ParametersDefined: [parameter] }),
  });

/**
 * Values are fractions, which fits the ratios that the song's effects carry.
 */
const parameter = (id: string, name: string) =>
  definition('ParameterDefinition', id, name, { Type: idOfType('Rational') });

/** Everything that a song's objects refer to. */
export const dictionary = (): AafObject =>
  object('Dictionary', {
    OperationDefinitions: [
      operation(DISSOLVE, 'Mono Audio Dissolve', 2, LEVEL),
      operation(GAIN, 'Mono Audio Gain', 1, AMPLITUDE),
      operation(PANNING, 'Mono Audio Pan', 1, PAN),
      operation(COMBINER, 'Audio Channel Combiner', -1),
    ],
    ParameterDefinitions: [parameter(LEVEL, 'Level'), parameter(AMPLITUDE, 'Amplitude'), parameter(PAN, 'Pan')],
    DataDefinitions: [
      definition('DataDefinition', SOUND, 'DataDef_Sound'),
      definition('DataDefinition', TIMECODE, 'DataDef_Timecode'),
    ],
    ContainerDefinitions: [definition('ContainerDefinition', AAF_CONTAINER, 'AAF', { EssenceIsIdentified: true })],
    InterpolationDefinitions: [definition('InterpolationDefinition', LINEAR, 'LinearInterp')],
  });
