import { Language, type LanguageSupport, ParseContext } from '@codemirror/language';
import { EditorState, type Extension } from '@codemirror/state';
import { type Input, NodeType, Parser, type PartialParse, Tree, type TreeFragment } from '@lezer/common';

/** Characters from which parsing takes longer than a key press may. */
const LARGE = 1_000_000;
const PAUSE_MS = 300;

/**
 * The language for a text that may be large. The editor parses with every key, up to 20 ms
 * long; here it keeps the colours it has until the user pauses, and parses then.
 */
export function unhurriedLanguage({ language, support }: LanguageSupport): Extension {
  const typing = typingPauses();
  const parser = new UnhurriedParser(language.parser, typing.pause);
  return [new Language(language.data, parser, [], language.name), support, typing.extension];
}

function typingPauses() {
  let pause: Promise<void> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let end = () => {};
  const extension = EditorState.transactionExtender.of(({ docChanged }) => {
    if (docChanged) {
      pause ??= new Promise((resolve) => {
        end = () => {
          pause = undefined;
          resolve();
        };
      });
      clearTimeout(timer);
      timer = setTimeout(() => end(), PAUSE_MS);
    }
    return null;
  });
  return { extension, pause: () => pause };
}

class UnhurriedParser extends Parser {
  constructor(
    private readonly parser: Parser,
    /** Ends with the typing; nothing while nobody types. */
    private readonly pause: () => Promise<void> | undefined,
  ) {
    super();
  }

  override createParse(
    input: Input,
    fragments: readonly TreeFragment[],
    ranges: readonly { from: number; to: number }[],
  ): PartialParse {
    const pause = input.length > LARGE ? this.pause() : undefined;
    if (!pause) return this.parser.createParse(input, fragments, ranges);
    const later = ParseContext.getSkippingParser(pause).createParse(input, fragments, [{ from: 0, to: 0 }]);
    // As long as the tree is shorter than what is in sight, the colours there move along with the text.
    const tree = new Tree(fragments[0]?.tree.type ?? NodeType.none, [], [], 0);
    return {
      parsedPos: 0,
      stoppedAt: null,
      stopAt() {},
      advance() {
        later.advance();
        return tree;
      },
    };
  }
}
