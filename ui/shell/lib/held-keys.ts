/**
 * Enter belongs to what it was pressed on, however long it is held. What has the keyboard by then may be a draft that it
 * would send, a file that would get empty lines, or a button.
 */
export function keepHeldEnter(): void {
  let pressedOn: EventTarget | undefined;
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return;
    const [target] = event.composedPath();
    if (!event.repeat) pressedOn = target;
    else if (target !== pressedOn) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  const release = ({ key }: KeyboardEvent) => {
    if (key === 'Enter') pressedOn = undefined;
  };
  window.addEventListener('keydown', press, true);
  window.addEventListener('keyup', release, true);
}
