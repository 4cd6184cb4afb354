const BUILD = 'Run: VITE_SERVER_ADDRESS=https://… npm run build'

/** Why phones could not use a build, by what it left in `build.json`; null when they can. */
export function obstacleTo(facts) {
  if (!facts) return `There is no built application yet. ${BUILD}`
  const { addresses = {}, updateKey } = facts
  if (!addresses.VITE_SERVER_ADDRESS)
    return `This build knows no server, and a phone can find none by itself. ${BUILD}`
  const [open] = Object.entries(addresses).filter(([, address]) => /^http:/i.test(address))
  if (open) return `${open.join(' is ')}: Android and iOS block everything but https://. ${BUILD}`
  if (addresses.VITE_UPDATE_SERVER && !updateKey)
    return `Phones take signed updates only: name the file with the public key in UPDATE_PUBLIC_KEY. ${BUILD}`
  return null
}
