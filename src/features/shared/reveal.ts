/** A ref for what appears below the fold in answer to a tap. */
export const reveal = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' });
