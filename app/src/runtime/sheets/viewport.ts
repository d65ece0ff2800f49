/** State of a sheet's animation. */
export type SheetMotionState = {
  dialog: HTMLDialogElement;
  panel: HTMLElement;
  placement?: 'bottom' | 'center';
  motion?: Animation | null;
  /** Increases with each new or cancelled animation, so that the end of an older one is ignored. */
  motionVersion: number;
};

/** Fits the dialog to the visual viewport, so that the on-screen keyboard does not cover it. */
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
