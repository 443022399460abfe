export { chineseNumber, letterNumber, romanNumber } from './numerals.ts';
export { ommlParaToTex, ommlToTex } from './omml.ts';
export { checkPackage, isCompoundFile, isZip, openPackage, type Package } from './package.ts';
