import type { PoeBundle } from './bundle'
import bundle from './builtinBundle.data.json'

/** The deployment's points of entry as they stood when the application was built. */
export const BUILTIN_POE_BUNDLE = bundle as unknown as PoeBundle
