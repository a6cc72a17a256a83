import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { type IgnorePreset, ignorePresets } from '../rules/never-share-presets.ts'

/** The preset that suits what lies in a folder and one level below it, or several joined. */
export async function suggestIgnorePreset(folder: string): Promise<IgnorePreset> {
  const fitting = fittingIds(await namesIn(folder))
  const presets = ignorePresets()
  const chosen = fitting.map(id => presets.find(preset => preset.id === id) as IgnorePreset)
  if (chosen.length === 1) return chosen[0] as IgnorePreset
  return {
    id: fitting.join(','),
    label: chosen.map(preset => preset.label).join(' + '),
    hint: 'What each of these leaves behind.',
    patterns: [...new Set(chosen.flatMap(preset => preset.patterns))],
  }
}

async function namesIn(folder: string): Promise<Set<string>> {
  const names = new Set<string>()
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    names.add(entry.name.toLowerCase())
    if (!entry.isDirectory() || entry.name.startsWith('.') || entry.name === 'node_modules') continue
    for (const name of await readdir(join(folder, entry.name)).catch(() => [])) names.add(name.toLowerCase())
  }
  return names
}

/** What a folder of some kind holds: one of these names, or a name with one of these endings. */
type Signs = { id: string; names?: string[]; endings?: string[] }

const UNREAL: Signs = { id: 'unreal', endings: ['.uproject', '.uplugin'] }
const GODOT: Signs = { id: 'godot', names: ['project.godot'] }

/** Several of these may lie in one project. */
const CODE: Signs[] = [
  { id: 'dotnet', endings: ['.sln', '.csproj', '.fsproj', '.vbproj'] },
  { id: 'node', names: ['package.json'] },
  {
    id: 'python',
    names: ['pyproject.toml', 'requirements.txt', 'setup.py', 'pipfile'],
    endings: ['.ipynb', '.py'],
  },
  {
    id: 'code',
    names: ['cargo.toml', 'go.mod', 'build.zig', 'cmakelists.txt', 'makefile', 'pom.xml', 'build.gradle'],
    endings: ['.rs', '.go', '.zig', '.c', '.cpp', '.h', '.java', '.kt', '.swift'],
  },
]

const CRAFTS: Signs[] = [
  { id: 'video', endings: ['.prproj', '.aep', '.drp', '.fcpbundle'] },
  { id: '3d', endings: ['.blend', '.ma', '.mb', '.hip', '.hiplc', '.c4d', '.max'] },
  {
    id: 'cad',
    endings: ['.sldprt', '.sldasm', '.slddrw', '.dwg', '.ipt', '.iam', '.f3d', '.fcstd', '.kicad_pro', '.step', '.stp'],
  },
]

function fittingIds(names: ReadonlySet<string>): string[] {
  const all = [...names]
  const fits = (signs: Signs) =>
    (signs.names ?? []).some(name => names.has(name)) ||
    (signs.endings ?? []).some(ending => all.some(name => name.endsWith(ending)))
  if (fits(UNREAL)) return [UNREAL.id]
  if (names.has('projectsettings') && names.has('assets')) return ['unity']
  if (fits(GODOT)) return [GODOT.id]
  const code = CODE.filter(fits)
  if (code.length > 0) return code.map(signs => signs.id)
  return [CRAFTS.find(fits)?.id ?? 'default']
}
