/** What the motion of one sheet needs to know; the sheet dialogs extend it. */
export type SheetMotionState = {
  dialog: HTMLDialogElement;
  panel: HTMLElement;
  placement?: 'bottom' | 'center';
  motion?: Animation | null;
  /** An animation that finishes acts only while this is what it was at its start. */
  motionVersion: number;
};

/** Lays the dialog over exactly what can be seen, so that no keyboard covers it. */
export function fitSheetToViewport({ dialog }: Pick<SheetMotionState, 'dialog'>): void {
  const view = window.visualViewport;
  const top = view?.offsetTop ?? 0;
  Object.assign(dialog.style, {
    left: `${view?.offsetLeft ?? 0}px`,
    top: `${top}px`,
    width: `${view?.width ?? window.innerWidth}px`,
    height: `${view?.height ?? window.innerHeight}px`,
  });
  dialog.style.setProperty('--app-modal-viewport-top', `${top}px`);
}

export function cancelSheetMotion(sheet: Pick<SheetMotionState, 'motion' | 'motionVersion'>): void {
  sheet.motionVersion++;
  sheet.motion?.cancel();
  sheet.motion = null;
}
