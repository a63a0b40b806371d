/*
 * Defines the report of the font diagnosis and turns its findings into one sentence. The files of
 * the host are judged first, since they show whether the font on disk can interpolate at all. Only
 * when they settle nothing does the platform's enumeration decide. Both paths are chains of checks
 * in which the first that applies wins, so their order is part of the result.
 */
import { variableFontLoadStats } from '../../../render/content/fonts/instanced-faces.ts'

/** A font that the platform lists, and what its file holds. */
export interface FontRecordInspection {
  family: string
  fullName: string
  postscriptName: string
  style: string
  exactFamilyMatch: boolean
  blobSize: number
  /**
   * The first four bytes as text, or a readable name for the usual TrueType ones.
   */
  signature: string
  tableCount: number
  tables: string[]
  hasFvarTable: boolean
  parsedAxes: string[]
  error: string | null
}

/** A font file that the host has read. */
export interface FontFileProbe {
  /**
   * Holds a note in parentheses instead of a path when the listing itself failed.
   */
  path: string
  size: number
  familyNames: string[]
  continuous: boolean
  parsedAxes: string[]
  error: string | null
}

/** All that is known of a font family, for finding out why its axes don't interpolate. */
export interface FontDiagnosticReport {
  query: string
  hasEnumeration: boolean
  permissionState: string
  /**
   * Distinct families among all enumerated fonts, not only among the matching ones.
   */
  totalFamilies: number
  matchingFamilies: string[]
  /**
   * Counted over all matches, whereas the records are capped and can be fewer.
   */
  exactFamilyRecordCount: number
  records: FontRecordInspection[]
  /** Null without the desktop host. */
  desktopFiles: FontFileProbe[] | null
  /** Files that the host has listed. */
  desktopFilesConsidered: number | null
  runtime: {
    knownAxes: string[]
    /**
     * Undefined when the registry has no entry for the family, which the verdict reports
     * differently from false only in its wording.
     */
    continuity: boolean | undefined
    bytesCached: boolean
    bytesProbed: boolean
    instances: ReturnType<typeof variableFontLoadStats>
  }
  verdict: string
}

type Findings = Omit<FontDiagnosticReport, 'verdict'>

/** The likeliest reason why a family's axes snap to fixed styles, or that they don't. */
export function fontVerdict(findings: Findings): string {
  return fileVerdict(findings) ?? enumerationVerdict(findings)
}

/** Null when the host's files say nothing. */
function fileVerdict({ query, desktopFiles, desktopFilesConsidered, runtime }: Findings): string | null {
  // Files that failed to be read or parsed are no evidence for either side.
  const probed = desktopFiles?.filter(({ error }) => error === null) ?? []
  const variable = probed.find(({ continuous, parsedAxes }) => continuous && parsedAxes.length > 0)
  if (variable) return variableFileVerdict(query, variable, runtime)
  // Applies only if files were listed and none ranked. A count of 0 or null falls through, as then
  // there was nothing to rank.
  if (desktopFilesConsidered && desktopFiles?.length === 0) {
    return `CAUSE 3 (file ranking): none of the ${desktopFilesConsidered} installed font files ranked as a candidate for "${query}", so the interpolating bytes on disk were never opened. Axis values can only snap to installed styles.`
  }
  // Each candidate failed, or there was none, so the enumeration has to decide.
  if (probed.length === 0) return null
  return `CAUSE 4 (no deltas): ${probed.length} file(s) were opened for "${query}" and none carried gvar/CFF2. This family really is a set of static cuts.`
}

function variableFileVerdict(
  query: string,
  { path, parsedAxes }: FontFileProbe,
  { continuity, knownAxes, instances }: Findings['runtime'],
): string {
  const axes = parsedAxes.join(', ')
  // Checked before the axes, so a family that lacks both is reported here. Anything but true
  // counts, be it false or undefined.
  if (continuity !== true) {
    return `CAUSE 5 (registry): ${path} carries deltas (${axes}), but the live registry records continuity as ${continuity} for "${query}" — so the render path refuses to pin an instance and values snap. The family name the layer stores does not agree with the one the probe registered.`
  }
  if (knownAxes.length === 0) {
    return `CAUSE 6 (axis metadata): ${path} is continuous, but the render path can resolve no axes synchronously for "${query}", so every deviation is folded against a default of 0 and clamped against nothing.`
  }
  const { ready, pending, failed } = instances
  return `Axes are genuinely CONTINUOUS via ${path} (${axes}), and the live registry agrees (axes: ${knownAxes.join(', ')}). Instance cache: ${ready} ready / ${pending} pending / ${failed} failed.`
}

function enumerationVerdict({
  query,
  hasEnumeration,
  totalFamilies,
  matchingFamilies,
  exactFamilyRecordCount,
  records,
}: Findings): string {
  // Each check relies on those before it: the counts mean something only if there is an
  // enumeration, and the records only if some font matched.
  if (!hasEnumeration) return "The platform's font enumeration is unavailable in this build."
  if (totalFamilies === 0) return 'Enumeration returned zero fonts — permission was denied silently.'
  if (matchingFamilies.length === 0) {
    return `Nothing enumerated matching "${query}" at all — the installed family name differs from what the picker sends.`
  }
  if (exactFamilyRecordCount === 0) {
    return `CAUSE 1 (naming): no record has family exactly "${query}", but ${records.length} related record(s) exist. The lookup misses them. See matchingFamilies for the real names.`
  }
  const withAxes = records.filter(({ parsedAxes }) => parsedAxes.length > 0)
  if (withAxes.length === 0) {
    // An fvar table without parsed axes points to the parser, no such table to the data that the
    // platform handed out.
    return records.some(({ hasFvarTable }) => hasFvarTable)
      ? 'CAUSE 2b (parser): fvar tables ARE present but parsing produced no axes. Parser bug on this data.'
      : 'CAUSE 2a (blob): records found and read, but NO blob contains an fvar table — the platform handed back static or instanced data, not the variable file.'
  }
  // Related records are inspected too, so axes can come from another family, such as "Acme Sans"
  // for "Acme".
  const exact = withAxes.find(({ exactFamilyMatch }) => exactFamilyMatch)
  if (!exact) return `Axes exist, but only on records whose family is NOT "${query}". The lookup key is wrong.`
  return `Axes parsed fine under the exact family name (${exact.parsedAxes.join(', ')}). The failure is downstream of parsing.`
}
