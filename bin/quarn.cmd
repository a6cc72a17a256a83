@for %%N in (node.exe) do @"%%~$PATH:N" "%~dp0quarn" %*
