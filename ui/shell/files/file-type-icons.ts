/*
 * Picks the drawing for a file from its name alone; the content is not looked at. The table of
 * extensions is turned once, when the module loads, into a map from extension to icon, which
 * stands beside a map of whole names. A lookup asks the whole names first, then the suffixes, and
 * falls back to the plain file drawing.
 */
import drawings from './icons/drawings.json';

/**
 * Taken from the keys of the drawings, so that an icon without a drawing fails to compile.
 */
type FileIconName = keyof typeof drawings;

/** Extensions without their leading dot, lower case, by icon. */
const EXTENSIONS: Partial<Record<FileIconName, string>> = {
  pdf: 'pdf',
  word: 'doc docx odt rtf',
  document: 'txt',
  markdown: 'md markdown',
  mdx: 'mdx',
  tex: 'tex',
  epub: 'epub',
  log: 'log',
  table: 'xls xlsx xlsm ods csv tsv',
  powerpoint: 'ppt pptx odp',
  key: 'key',
  typescript: 'ts mts cts',
  react_ts: 'tsx',
  'typescript-def': 'd.ts',
  javascript: 'js mjs cjs',
  react: 'jsx',
  python: 'py pyw',
  jupyter: 'ipynb',
  rust: 'rs',
  go: 'go',
  java: 'java',
  kotlin: 'kt kts',
  c: 'c',
  h: 'h',
  cpp: 'cpp cc cxx',
  hpp: 'hpp',
  csharp: 'cs',
  fsharp: 'fs',
  ruby: 'rb',
  php: 'php',
  swift: 'swift',
  dart: 'dart',
  lua: 'lua',
  r: 'r',
  scala: 'scala',
  elixir: 'ex exs',
  erlang: 'erl',
  haskell: 'hs',
  clojure: 'clj',
  elm: 'elm',
  vue: 'vue',
  svelte: 'svelte',
  astro: 'astro',
  html: 'html htm',
  css: 'css',
  sass: 'scss sass',
  less: 'less',
  stylus: 'styl',
  database: 'sql db sqlite parquet',
  graphql: 'graphql gql',
  proto: 'proto',
  solidity: 'sol',
  zig: 'zig',
  nim: 'nim',
  julia: 'jl',
  ocaml: 'ml',
  prolog: 'pl',
  console: 'sh bash zsh fish bat cmd',
  powershell: 'ps1 psm1',
  json: 'json jsonc json5',
  yaml: 'yaml yml',
  toml: 'toml',
  xml: 'xml',
  settings: 'ini cfg conf properties',
  tune: 'env',
  lock: 'lock',
  zip: 'zip rar 7z tar gz tgz bz2 xz zst deb rpm',
  disc: 'iso dmg',
  image: 'png jpg jpeg gif webp bmp ico tif tiff heic avif',
  svg: 'svg',
  'adobe-photoshop': 'psd',
  'adobe-illustrator': 'ai',
  figma: 'fig',
  sketch: 'sketch',
  video: 'mp4 mov webm mkv avi m4v ogg',
  audio: 'mp3 wav flac m4a aac opus mid',
  font: 'ttf otf woff woff2',
  exe: 'exe msi',
  dll: 'dll so',
  hex: 'bin',
  android: 'apk',
  jar: 'jar',
  webassembly: 'wasm',
  email: 'eml ics',
};

/**
 * Maps rather than plain objects: "constructor" would find an inherited member in an object, but
 * finds nothing here. Names and extensions have to be in lower case, as the lookup lowers the
 * file's name before it asks. An extension listed under two icons would get the later one.
 */
const fileTypeIcons: { names: ReadonlyMap<string, FileIconName>; suffixes: ReadonlyMap<string, FileIconName> } = {
  names: new Map([
    ['package.json', 'nodejs'],
    ['package-lock.json', 'nodejs'],
    ['tsconfig.json', 'tsconfig'],
    ['dockerfile', 'docker'],
    ['docker-compose.yml', 'docker'],
    ['.gitignore', 'git'],
    ['readme.md', 'readme'],
    ['license', 'license'],
    ['makefile', 'makefile'],
    ['go.mod', 'go-mod'],
    ['requirements.txt', 'python-misc'],
  ]),
  suffixes: new Map(
    Object.entries(EXTENSIONS).flatMap(([icon, extensions]) =>
      extensions.split(' ').map((extension) => [extension, icon as FileIconName] as const),
    ),
  ),
};

/** By the whole name, else by the longest suffix that begins after a dot. */
function matchFileIcon<T>(
  name: string,
  names: ReadonlyMap<string, T>,
  suffixes: ReadonlyMap<string, T>,
): T | undefined {
  const lower = name.toLowerCase();
  const whole = names.get(lower);
  if (whole !== undefined) return whole;
  const pieces = lower.split('.');
  // The endings get shorter with each turn: "index.d.ts" is asked for as "d.ts", which matches
  // before "ts" can. ".env" has an empty first piece and so gives "env", while a plain "env" is a
  // single piece and skips the loop.
  for (let from = 1; from < pieces.length; from += 1) {
    const icon = suffixes.get(pieces.slice(from).join('.'));
    if (icon !== undefined) return icon;
  }
  return undefined;
}

/**
 * The drawing for a file, to stand inside an svg element of 24 by 24 units like
 * any other glyph. It takes the colour of the text, so no theme needs its own.
 */
export function fileIconDrawing(name: string): string {
  return drawings[matchFileIcon(name, fileTypeIcons.names, fileTypeIcons.suffixes) ?? 'file'];
}
