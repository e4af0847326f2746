/**
 * Copies and groups are made by the shell, and only its answer tells what is selected then.
 * Keys that are pressed before wait for it, and for each other.
 */
export class ShellAnswers {
  #last: Promise<unknown> | undefined;
  /** What was selected when the shell was asked. */
  #selection: readonly string[] = [];

  /** What a key has to wait for, unless it is for something that the user has selected since. */
  awaitedFor(selection: readonly string[]): Promise<unknown> | undefined {
    return selection.every((id) => this.#selection.includes(id)) ? this.#last : undefined;
  }

  follow(effect: Promise<void>, selection = this.#selection): void {
    const last = Promise.all([this.#last, effect]).finally(() => {
      if (this.#last === last) this.#last = undefined;
    });
    this.#last = last;
    this.#selection = selection;
  }
}
