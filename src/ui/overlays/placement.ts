/** How far a popup stands from its trigger, and from the window's edges. */
export const POPUP_PLACEMENT = { sideOffset: 8, collisionPadding: 12 } as const;
