/** So soon after the first, a second tap was not meant for what has come to stand beneath it. */
export const DOUBLE_TAP_MS = 500
