/** Limits that can be tuned through the environment. */

/** A number from the environment; anything that makes no sense as a limit gives the default. */
export function envNum(name: string, fallback: number, zeroAllowed = false): number {
  const value = Number(process.env[name])
  if (!Number.isFinite(value) || value < 0 || (value === 0 && !zeroAllowed)) return fallback
  return value
}

export function envInteger(name: string, fallback: number, zeroAllowed = false): number {
  const value = Math.round(envNum(name, fallback, zeroAllowed))
  return value === 0 && !zeroAllowed ? fallback : value
}
